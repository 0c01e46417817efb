// Textures of fragments in software.
#pragma once

#include <cmath>

#include "client/context/texture/texture_procs.h"

// Another unit's texture where the fragment is. It must have one.
void sampleUnit(ContextRecord* ctx, int unit, float texel[4]);

// The first unit that maps bumps; -1 when it displaces another one than the active.
int bumpUnitOfActive(const ContextRecord* ctx);

// The level of detail, and what it is moved and limited by.
inline float lodOf(float rho) {
  constexpr float largest = -0x1.ep114f;  // of the finest level: nothing is nearer
  return rho == 0 ? largest : std::log2(rho);
}
float lodBiasOf(const ContextRecord* ctx, const TextureObject* texture, int unit);
inline float clampLod(float lambda, float least, float most) {
  return !(lambda >= least) ? least : lambda > most ? most : lambda;  // no number, no detail
}
