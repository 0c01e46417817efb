// Textures of fragments in software.
#pragma once

#include "client/context/texture/texture_procs.h"

// Another unit's texture where the fragment is. It must have one.
void sampleUnit(ContextRecord* ctx, int unit, float texel[4]);
