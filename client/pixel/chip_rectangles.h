// Rectangles with a picture on them, each of whose pixels goes through glPixelTransfer's scales and biases.
#pragma once

#include "client/core/forward.h"
#include "client/pixel/image_textures.h"

// A picture along one axis: pixels of the buffer, and the picture's coordinates at both ends.
struct Edges {
  float p0, p1;
  float c0 = 0, c1 = 1;
};
constexpr std::uint32_t transferShaderRoom = 1200, texRectRoom = 22;

bool __TavikDPPixelShader(ContextRecord* ctx, bool depths,
                          const TextureFactors& textures = {});  // false: there is none
void __TavikDrawTexRect(ContextRecord* ctx, const Edges& x, const Edges& y, float z);
