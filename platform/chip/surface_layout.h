// Memory layout of the pixel half's surfaces: the same for textures, colour and depth buffers.
#pragma once

#include "platform/chip/tiling.h"

namespace chip {

struct TileSize {
  std::uint32_t width, height;  // pixels
};

// `micro`: 0 none, 1 micro tiles, 2 square micro tiles, which only 16-bit pixels have.
inline Tiling surfaceTiling(bool macro, unsigned micro, unsigned pixelBytes) {
  if (pixelBytes == 16 || micro == 0 || micro == 3) return macro ? Tiling::macro : Tiling::linear;
  if (pixelBytes == 1 || (pixelBytes == 2 && micro == 2)) return macro ? Tiling::byteBoth : Tiling::byteMicro;
  return macro ? Tiling::both : Tiling::micro;
}

inline TileSize tileSize(Tiling tiling, unsigned pixelBytes) {
  switch (tiling) {
    case Tiling::linear:
      return {32 / pixelBytes, 1};
    case Tiling::micro:
      return {16 / pixelBytes, 2};
    case Tiling::byteMicro:
      return {8 / pixelBytes, 4};
    case Tiling::macro:
      return {256 / pixelBytes, 8};
    case Tiling::both:
      return {128 / pixelBytes, 16};
    case Tiling::byteBoth:
      return {64 / pixelBytes, 32};
  }
  return {1, 1};
}

constexpr std::uint32_t roundUp(std::uint32_t value, std::uint32_t step) { return (value + step - 1) / step * step; }

}  // namespace chip
