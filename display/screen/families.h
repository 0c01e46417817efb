// Groups of chip families with common features.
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
// Are the displays routed by regDisplayRouting?
constexpr bool hasRouting(int family) { return family == 8 || isNewer(family); }
// Do the controllers have a register for the position at which a tiled frame buffer starts?
constexpr bool hasSurfaces(int family) { return isOneOf(family, {0x1A, 0x1B, 0x2C, 0x2D, 0x34, 0x38}); }

// Register code of a colour depth, for the controllers and the 2D engine; 0: not supported.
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
