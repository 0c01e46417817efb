// Software texturing of single fragments.
#pragma once

#include <cmath>

#include "client/context/texture/texture_procs.h"

// Applies the active unit, which must have a texture, to a colour. rho: texels per pixel.
void textureColor(ContextRecord* ctx, const float coordinates[4], float rho, float color[4]);

// Samples another unit's texture for the current fragment. The unit must have a texture.
void sampleUnit(ContextRecord* ctx, int unit, float texel[4]);

// The first unit with bump mapping, if it displaces the coordinates of the active unit; otherwise -1.
int bumpUnitOfActive(const ContextRecord* ctx);

// LOD for rho, the number of texels per pixel.
inline float lodOf(float rho) {
  constexpr float largest = -0x1.ep114f;  // for rho 0: always magnified
  return rho == 0 ? largest : std::log2(rho);
}
float lodBiasOf(const ContextRecord* ctx, const TextureObject* texture, int unit, float ofShader = 0);
inline float clampLod(float lambda, float minimum, float maximum) {
  return !(lambda >= minimum) ? minimum : lambda > maximum ? maximum : lambda;  // NaN gives the minimum
}
