// Curved surfaces bring their vertices into being on the vertex engine, by instructions put before the program.
#pragma once

#include "client/core/forward.h"

struct FfxCacheEntry;

// Installs the loaders that the program needs: the plain ones, or those for curved surfaces.
void ffxChooseLoaders(ContextRecord* ctx, FfxCacheEntry* entry);
void ffxUsePlainLoaders(ContextRecord* ctx);
