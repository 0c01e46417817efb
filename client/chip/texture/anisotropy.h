#pragma once

#include "client/core/forward.h"

// Adjusts the filter words of a unit to the configured quality.
void tuneAnisotropy(ContextRecord* ctx, int unit);

extern "C" {
// The three generations of the filter; `bias` is the whole level-of-detail bias.
void __TavikTuneAnisoFilter(ContextRecord* ctx, TextureObject* texture, int unit, float bias);
void __TavikTuneAnisoFilterB(ContextRecord* ctx, TextureObject* texture, int unit, float bias);
void __TavikTuneAnisoFilterFerron(ContextRecord* ctx, TextureObject* texture, int unit, float bias);
}
