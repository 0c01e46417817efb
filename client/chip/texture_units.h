// The registers of texture units.
#pragma once

#include "client/core/forward.h"

// Keeps the texture's memory until the chip has executed the current command buffer, even if the texture is deleted or
// evicted before.
void recordTextureUse(ContextRecord* ctx, const TextureObject* texture);

extern "C" {
void __TavikUpdateTextureState(ContextRecord* ctx);
void __TavikSetupTexUnit(ContextRecord* ctx, int unit);
void __TavikSetupTexUnitFast(ContextRecord* ctx, int unit);
void __TavikWriteTextureUnitRegisters(ContextRecord* ctx, std::uint32_t units);  // and the mask of enabled units
void __TavikCheckForTexCachePartitioning(ContextRecord* ctx);
void __TavikPartitionTexCache(ContextRecord* ctx, std::uint8_t hint);
void __TavikFlushTexelCache(ContextRecord* ctx);
}
