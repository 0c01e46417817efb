// Textures that the chip cannot sample: draws with them fall back to the software rasteriser.
#pragma once

#include "client/core/forward.h"

// Does the texture have a border, or LOD limits that the chip cannot apply?
bool limitsLevels(const TextureObject* texture);
// Does it have these, or any other property that the chip cannot sample?
bool needsSoftwareSampling(ContextRecord* ctx, TextureObject* texture);
