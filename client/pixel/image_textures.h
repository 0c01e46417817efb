// All pixels of an image have the raster position's texture coordinates, so that each texture has one texel for them.
// Most environments then only multiply each channel and add to it, and that the chip does as well.
#pragma once

#include <optional>

#include "client/core/forward.h"

bool imagesAreTextured(const ContextRecord* ctx);
// One pixel's colour after all units and the colour sum.
void textureImagePixel(ContextRecord* ctx, FragmentRecord& fragment);

struct TextureFactors {
  float scale[4] = {1, 1, 1, 1};
  float bias[4] = {0, 0, 0, 0};
};

// Nothing, where the textures do more than that to a colour.
std::optional<TextureFactors> textureFactors(ContextRecord* ctx);
