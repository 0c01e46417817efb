// Textured rectangles whose pixels go through the scales and biases of glPixelTransfer.
#pragma once

#include "client/core/forward.h"
#include "client/pixel/image_textures.h"

// One axis of a rectangle: pixels of the buffer, and texture coordinates at both ends.
struct Edges {
  float p0, p1;
  float c0 = 0, c1 = 1;
};
constexpr std::uint32_t transferShaderRoom = 1200, texRectRoom = 22;

// `depthColor`: of all fragments of a depth image; null: the image has colours. False: there is no shader.
bool __TavikDPPixelShader(ContextRecord* ctx, const TextureFactors& textures = {}, const float* depthColor = nullptr);
void __TavikDrawTexRect(ContextRecord* ctx, const Edges& x, const Edges& y, float z);
