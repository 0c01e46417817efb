// Analyses a texture's image: with few edges or little detail, cheaper filters are sufficient.
#pragma once

#include "client/context/texture/texture_object.h"

extern "C" {
// `next`: the next smaller level, or null. The last two parameters are strengths of optimisations; 0: no analysis.
int __glZOXAnalyseTexture(ContextRecord* ctx, const TextureLevel* level, const TextureLevel* next,
                          TextureObject* texture, int trilinearFactor, int anisotropicLevel);
}
