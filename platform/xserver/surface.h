// Pixels in memory: the screen's frame buffer or a pixmap.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/driver_host/region.h"

namespace xserver {

// Bytes per pixel: 1 up to depth 8 (also for bitmaps), 2 up to depth 16, 4 above.
struct Surface {
  uint8_t* pixels = nullptr;
  int width = 0, height = 0;
  size_t stride = 0;  // bytes
  int depth = 0;

  int bytes() const { return depth <= 8 ? 1 : depth <= 16 ? 2 : 4; }
  uint8_t* at(int x, int y) const { return pixels + size_t(y) * stride + size_t(x) * bytes(); }
  Box bounds() const { return {0, 0, width, height}; }
};

inline uint32_t depthMask(int depth) { return depth >= 32 ? ~0u : (1u << depth) - 1; }

inline uint32_t readPixel(const Surface& surface, int x, int y) {
  const uint8_t* at = surface.at(x, y);
  switch (surface.bytes()) {
    case 1:
      return *at;
    case 2:
      return *reinterpret_cast<const uint16_t*>(at);
    default:
      return *reinterpret_cast<const uint32_t*>(at);
  }
}

}  // namespace xserver
