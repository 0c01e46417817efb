// All pixels of an image have the texture coordinates of the raster position, so each texture has one texel for all of
// them. Most environments then only scale and bias each channel, which the chip can do as well.
#pragma once

#include <array>
#include <optional>

#include "client/core/forward.h"

bool imagesAreTextured(const ContextRecord* ctx);
// Applies all texture units and the colour sum to one pixel.
void textureImagePixel(ContextRecord* ctx, FragmentRecord& fragment);

struct TextureFactors {
  float scale[4] = {1, 1, 1, 1};
  float bias[4] = {0, 0, 0, 0};
};

// All fragments of a depth image have the raster position's colour, with its textures.
std::array<float, 4> colorOfDepthImages(ContextRecord* ctx);
// nullopt: the textures do more than scale and bias colours.
std::optional<TextureFactors> textureFactors(ContextRecord* ctx);
