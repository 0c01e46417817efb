// Selects the mipmap levels for an LOD.
#pragma once

#include <cmath>

#include "client/context/texture/texture_object.h"
#include "client/texture/texel_fetch.h"

struct LevelChoice {
  int index;
  float weight;  // of the next smaller level; 0: it is not read
};

// Only the level nearest to the LOD.
inline LevelChoice nearestLevel(const TextureObject* texture, float lambda) {
  const int base = texture->parameters.clampedBaseLevel, last = texture->highestLevel;
  if (!(lambda > 0.5f)) return {base, 0};
  const float level = static_cast<float>(base) + lambda;
  return {level > static_cast<float>(last) + 0.5f ? last : static_cast<int>(std::ceil(level + 0.5f)) - 1, 0};
}

inline LevelChoice levelsAround(const TextureObject* texture, float lambda) {
  const float level = static_cast<float>(texture->parameters.clampedBaseLevel) + lambda;
  // Also if the LOD is NaN, as GL_TEXTURE_MIN_LOD can be.
  if (!(level < static_cast<float>(texture->highestLevel))) return {texture->highestLevel, 0};
  const float whole = floorOf(level);
  return {static_cast<int>(whole), level - whole};
}
