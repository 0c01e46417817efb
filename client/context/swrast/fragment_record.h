// One fragment on its way through the software rasteriser.
#pragma once

#include <cstdint>

inline constexpr unsigned fragmentSets = 16;  // texture sets, and as many generic inputs

// Colours are in buffer scale: 255.0 is full intensity on an 8-bit channel.
struct FragmentRecord {
  std::int32_t x, y;    // window
  std::uint32_t z;      // normalised depth times the depth buffer's scale
  float w;              // 1/w
  std::uint8_t facing;  // not 0: front
  float colour[4];
  float secondaryColour[4];
  float outputColour[4][4];  // one for each draw buffer
  // Component by component, index = texture unit.
  float texS[fragmentSets], texT[fragmentSets], texR[fragmentSets], texQ[fragmentSets];
  float genericX[fragmentSets], genericY[fragmentSets], genericZ[fragmentSets], genericW[fragmentSets];
  float fog;
};
