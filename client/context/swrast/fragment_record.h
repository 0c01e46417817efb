// One fragment on its way through the software rasteriser.
#pragma once

#include <cstdint>

inline constexpr unsigned fragmentSets = 16;  // texture sets, and as many generic inputs

// What triangles and lines interpolate, in groups of four: each is one vector. Colours are in buffer scale: 255.0 is
// full intensity on an 8-bit channel.
struct FragmentValues {
  float w, fog, unused[2];  // w is 1/w
  float colour[4], secondaryColour[4];
  float texture[fragmentSets][4], generic[fragmentSets][4];
};

struct FragmentRecord : FragmentValues {
  std::int32_t x, y;         // window
  std::uint32_t z;           // normalised depth times the depth buffer's scale
  std::uint8_t facing;       // not 0: front
  float outputColour[4][4];  // one for each draw buffer
};
