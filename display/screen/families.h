// Chip families that are alike for the display driver.
#pragma once

#include <cstdint>
#include <initializer_list>

constexpr bool isOneOf(int family, std::initializer_list<int> families) {
  for (const int one : families)
    if (one == family) return true;
  return false;
}
constexpr bool isIntegrated(int family) { return family >= 0x19 && family <= 0x1B; }
constexpr bool isNewer(int family) { return isOneOf(family, {0x1A, 0x1B, 0x2C, 0x2D, 0x34, 0x36, 0x38, 0x3A}); }
// These route their displays through reg 0xD64.
constexpr bool hasRouting(int family) { return family == 8 || isNewer(family); }
// These name the start of a tiled picture by its place, in a register of its own.
constexpr bool hasSurfaces(int family) { return isOneOf(family, {0x1A, 0x1B, 0x2C, 0x2D, 0x34, 0x38}); }

// Colours of that many bits, as the controllers and the 2D engine name them; 0: none.
constexpr std::uint32_t depthCode(int pixelCode) {
  switch (pixelCode) {
    case 4:
      return 1;
    case 8:
      return 2;
    case 15:
      return 3;
    case 16:
      return 4;
    case 24:
      return 5;
    case 32:
      return 6;
    default:
      return 0;
  }
}
