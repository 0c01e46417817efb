#pragma once

#include "client/core/forward.h"

// Makes the smaller levels that the units' textures still lack and sends large ones to the chip, and lets others have
// the hardware lock meanwhile. That is possible only before the caller has looked at any shared object.
void finishPendingTextures(ContextRecord* ctx);
