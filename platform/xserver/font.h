// The server's only font: 6 by 13 pixels, printable ASCII characters.
#pragma once
#include <cstdint>

namespace xserver {

inline constexpr int fontWidth = 6, fontAscent = 11, fontDescent = 2;
inline constexpr int firstCharacter = 32, lastCharacter = 126;

// The character's columns from left to right; bit 0 is the top line, seven lines above the baseline and two below.
const uint16_t* glyph(unsigned character);

}  // namespace xserver
