// Levels of a texture as sides of a copy.
#pragma once

#include "client/context/entry/blit.h"
#include "client/core/forward.h"

constexpr auto noPixelFormat = static_cast<PixelFormat>(0);
// Of the texture's texels; noPixelFormat: the 3D engine cannot draw them.
PixelFormat pixelFormatOf(int texelFormatId);
// One slice of a level of the texture. Format 0: as above.
BltSurface surfaceOfLevel(ContextRecord* ctx, TextureObject* texture, const TextureLevel& level, int slice);
// For copies between levels of one format, whose texels are numbers and no colours.
BltSurface numbersOfLevel(ContextRecord* ctx, TextureObject* texture, const TextureLevel& level, int slice);
