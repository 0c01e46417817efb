// The registers of texture units.
#pragma once

#include "client/core/forward.h"

extern "C" {
void __TavikUpdateTextureState(ContextRecord* ctx);
void __TavikSetupTexUnit(ContextRecord* ctx, int unit);
void __TavikSetupTexUnitFast(ContextRecord* ctx, int unit);
void __TavikWriteTextureUnitRegisters(ContextRecord* ctx, std::uint32_t units);  // and which ones are on
void __TavikCheckForTexCachePartitioning(ContextRecord* ctx);
void __TavikPartitionTexCache(ContextRecord* ctx, std::uint8_t hint);
void __TavikFlushTexelCache(ContextRecord* ctx);
}
