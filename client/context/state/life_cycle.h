// What each area does when a context is made, reset, shared and destroyed. The order matters, and is another one each
// time.
#pragma once

#include "client/core/forward.h"

int earlyInitAreas(
    ContextRecord* ctx);  // 0: some area has no memory; destroying the context frees what the others took
void resetAreas(ContextRecord* ctx);
void shareAreas(ContextRecord* ctx, ContextRecord* other);
void freeAreas(ContextRecord* ctx);
