// Destination of glReadPixels in the application's memory.
#pragma once

#include "client/context/context.h"
#include "client/context/entry/pixel_window.h"
#include "client/entry/screens/screen.h"
#include "client/entry/submission/kernel_interface.h"
#include "client/pixel/pixel_rectangles.h"

struct ReadTarget {
  std::uint8_t* first;
  std::ptrdiff_t rowBytes;

  std::size_t bytes(int width, int height, int pixelBytes) const {
    return std::size_t(height - 1) * std::size_t(rowBytes) + std::size_t(width) * std::size_t(pixelBytes);
  }
};

inline ReadTarget readTargetOf(ContextRecord* ctx, int width, int height, GLenum format, void* pixels) {
  PixelSpanInfo info;
  __glInitReadPixelsInfo(ctx, &info, 0, 0, width, height, format, GL_UNSIGNED_BYTE, pixels);
  __glInitPacker(ctx, &info);
  return {info.dst.current, info.dst.rowIncrement};
}

constexpr std::size_t maxLockedBytes = 0x1000000;

// Does the whole range belong to the application, so that the chip may write to it?
inline bool mayWrite(const GLDrawable* drawable, const void* first, std::size_t bytes) {
  constexpr Word toWrite = 1;
  return !tarnex_VerifyArea(drawable->screen->connection->fd, reinterpret_cast<Word>(first), bytes, toWrite);
}
