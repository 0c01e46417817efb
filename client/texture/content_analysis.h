// What is a texture's image like? Filters may be cheaper where it has few edges or little detail.
#pragma once

#include "client/context/texture/texture_object.h"

extern "C" {
// `next`: the level that follows, or null. 0 for a factor or a level of optimisation leaves that question out.
int __glZOXAnalyseTexture(ContextRecord* ctx, const TextureLevel* level, const TextureLevel* next,
                          TextureObject* texture, int trilinearFactor, int anisotropicLevel);
}
