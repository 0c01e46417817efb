// Saves the contents of a surface before its memory is freed.
#pragma once

#include "client/core/forward.h"

// `out`: page-aligned memory. False: not possible now, and the surface is unchanged.
bool saveContents(ContextRecord* ctx, ManagedSurface* surface, void* out, std::uint32_t size);
