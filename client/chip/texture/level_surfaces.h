// Texture levels as source or target of a copy.
#pragma once

#include "client/context/entry/blit.h"
#include "client/core/forward.h"

constexpr auto noPixelFormat = static_cast<PixelFormat>(0);
// The pixel format of texels; noPixelFormat: the 3D engine cannot draw them.
PixelFormat pixelFormatOf(int texelFormatId);
// One slice of a level. Its format is noPixelFormat if the 3D engine cannot draw it.
BltSurface surfaceOfLevel(ContextRecord* ctx, TextureObject* texture, const TextureLevel& level, int slice);
// For copies between levels of one format, which copy texels as plain numbers.
BltSurface surfaceWithAlphaAsRed(ContextRecord* ctx, TextureObject* texture, const TextureLevel& level, int slice);
