// Auxiliary and accumulation buffers, which are allocated at first use. If the chip has no memory left, a buffer stays
// in system memory from then on.
#include <algorithm>

#include "client/context/entry/cmm_surface.h"
#include "client/entry/drawables/drawable_buffers.h"

namespace {

constexpr std::size_t lineSize = 32;

int freeSystemMemory(DrawBuf* buffer, GLDrawable* drawable) {
  drawable->free(reinterpret_cast<void*>(buffer->memory));
  buffer->memory = 0;
  buffer->cpuAddress = buffer->cpuBase = nullptr;
  buffer->hasMemory = false;
  return 1;
}

int resizeSystemMemory(DrawBuf* buffer, int, int, int width, int height, GLDrawable* drawable, std::uint32_t) {
  const int unit = std::max(static_cast<int>(lineSize / buffer->bytesPerPixel), 1);
  const int columns = std::max(width, 0) / unit * unit + unit;
  const std::size_t pitch = static_cast<std::size_t>(columns) * buffer->bytesPerPixel;
  void* block = drawable->realloc(reinterpret_cast<void*>(buffer->memory),
                                  static_cast<std::size_t>(std::max(height, 0)) * pitch + lineSize - 1);
  if (!block) return 0;
  buffer->memory = reinterpret_cast<Word>(block);
  buffer->cpuBase = buffer->cpuAddress =
      reinterpret_cast<std::uint8_t*>((buffer->memory + lineSize - 1) / lineSize * lineSize);
  buffer->hasMemory = true;
  buffer->width = width;
  buffer->height = height;
  buffer->pitchPixels = buffer->samplePitch = static_cast<std::uint32_t>(columns);
  buffer->pitch = static_cast<std::uint32_t>(pitch);
  buffer->alignedHeight = height;
  return 1;
}

// Does the buffer need new memory? If it is in use, a new size frees the old memory with its contents.
bool wantsMemory(DrawBuf* buffer, GLDrawable* drawable, std::uint32_t flags) {
  const bool inUse = buffer->hasMemory;
  if (inUse && flags & RESIZE_SIZE) buffer->free(buffer, drawable);
  return !buffer->hasMemory && (inUse || flags & RESIZE_ALLOCATE);
}

int tnxX11ResizeSysAccumBuf(DrawBuf* buffer, int x, int y, int width, int height, GLDrawable* drawable,
                            std::uint32_t flags) {
  if (wantsMemory(buffer, drawable, flags)) return resizeSystemMemory(buffer, x, y, width, height, drawable, flags);
  return buffer->hasMemory;
}

int tnxX11FreeGPUMemBuf(DrawBuf* buffer, GLDrawable* drawable) {
  if (!buffer->surface) return 1;
  drawable->chip.hooks.releaseColor(drawable, buffer);
  tnxX11ReleaseCMMSurface(drawable, buffer->surface);
  buffer->surface = nullptr;
  buffer->memory = buffer->chipAddress = buffer->chipBase = 0;
  buffer->cpuAddress = buffer->cpuBase = nullptr;
  buffer->hasMemory = buffer->renderable = false;
  return 1;
}

int tnxX11ResizeGPUMemBuf(DrawBuf* buffer, int x, int y, int width, int height, GLDrawable* drawable,
                          std::uint32_t flags) {
  if (wantsMemory(buffer, drawable, flags)) {
    if (CMMSurface* surface = tnxX11AllocColorSurface(drawable, buffer, width, height)) {
      buffer->surface = surface;
      tnxX11SetupDrawBuf(drawable, buffer, surface);
      buffer->renderable = true;
    } else {
      tnxX11InitSysAccumBuf(drawable, buffer, buffer->bitsPerPixel);
      return buffer->resize(buffer, x, y, width, height, drawable, flags | RESIZE_ALLOCATE);
    }
  }
  buffer->width = width;
  buffer->height = height;
  return buffer->hasMemory;
}

}  // namespace

extern "C" {

void tnxX11InitMemBuffer(DrawBuf* buffer, GLDrawable*, std::uint32_t bits) {
  resetDrawBuf(buffer, bits == 24 ? 32 : bits);  // 24-bit pixels take 32 bits
  buffer->bitsPerPixel = bits;
  buffer->windowSized = true;
  buffer->resize = resizeSystemMemory;
  buffer->free = freeSystemMemory;
}

void tnxX11InitSysAccumBuf(GLDrawable* drawable, DrawBuf* buffer, std::uint32_t bits) {
  tnxX11InitMemBuffer(buffer, drawable, bits);
  buffer->resize = tnxX11ResizeSysAccumBuf;
}

void tnxX11InitGPUMemBuf(GLDrawable*, DrawBuf* buffer, std::uint32_t bits) {
  resetDrawBuf(buffer, bits == 24 ? 32 : bits);
  buffer->windowSized = true;
  buffer->resize = tnxX11ResizeGPUMemBuf;
  buffer->free = tnxX11FreeGPUMemBuf;
}

}  // extern "C"
