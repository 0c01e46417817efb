// What the chip cannot sample: the processor draws then.
#pragma once

#include "client/core/forward.h"

// Does something keep the chip from choosing among all levels?
bool limitsLevels(const TextureObject* texture);
// That, or anything else about the texture.
bool needsProcessor(ContextRecord* ctx, TextureObject* texture);
