// Register values that depend on how a texture is sampled.
#pragma once

#include "client/core/forward.h"

extern "C" {
std::uint32_t __TavikTranslateWrapMode(ContextRecord* ctx, GLenum wrap);
void __TavikFixupWrapModes(ContextRecord* ctx, TextureObject* texture);
std::int32_t __TavikCalcTextureLodBias(ContextRecord* ctx, float bias);
}
