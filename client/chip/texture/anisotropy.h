#pragma once

#include "client/core/forward.h"

// Adjusts a unit's filter registers to the configured quality.
void tuneAnisotropy(ContextRecord* ctx, int unit);

extern "C" {
// One for each generation of the filter; `bias` is the total level-of-detail bias.
void __TavikTuneAnisoFilter(ContextRecord* ctx, TextureObject* texture, int unit, float bias);
void __TavikTuneAnisoFilterB(ContextRecord* ctx, TextureObject* texture, int unit, float bias);
void __TavikTuneAnisoFilterFerron(ContextRecord* ctx, TextureObject* texture, int unit, float bias);
}
