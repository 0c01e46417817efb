// Register values that depend on how a texture is sampled.
#pragma once

#include "client/core/forward.h"

std::int32_t lodBiasCode(float bias);  // in units of 1/32

extern "C" {
std::uint32_t __TavikTranslateWrapMode(ContextRecord* ctx, GLenum wrap);
void __TavikFixupWrapModes(ContextRecord* ctx, TextureObject* texture);
// Adds the bias that the options configure.
std::int32_t __TavikCalcTextureLodBias(ContextRecord* ctx, float bias);
}
