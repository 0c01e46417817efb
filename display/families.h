// Chip families that are alike for the display driver.
#pragma once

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
