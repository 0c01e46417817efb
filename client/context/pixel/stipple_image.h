// The 32 x 32 bit pattern of glPolygonStipple, as it lies in the application's memory and as the context keeps it: rows
// of 4 bytes, the leftmost pixel in the top bit.
#pragma once

#include "client/context/pixel/pixel_attribs.h"

void unpackStipple(const PixelStoreModes& modes, const GLubyte* image, std::uint8_t (&pattern)[32][4]);
void packStipple(const PixelStoreModes& modes, const std::uint8_t (&pattern)[32][4], GLubyte* image);
