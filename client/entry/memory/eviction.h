// What a surface holds, saved before its memory goes.
#pragma once

#include "client/core/forward.h"

// Into memory that begins at a page. False: not possible now, and nothing was done.
bool saveContents(ContextRecord* ctx, ManagedSurface* surface, void* out, std::uint32_t size);
