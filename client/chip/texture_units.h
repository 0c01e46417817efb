// The registers of texture units.
#pragma once

#include "client/core/forward.h"

// What the command buffer does with a texture keeps the texture's memory until the chip has done it, whatever becomes of
// the texture meanwhile.
void noteTextureUse(ContextRecord* ctx, const TextureObject* texture);

extern "C" {
void __TavikUpdateTextureState(ContextRecord* ctx);
void __TavikSetupTexUnit(ContextRecord* ctx, int unit);
void __TavikSetupTexUnitFast(ContextRecord* ctx, int unit);
void __TavikWriteTextureUnitRegisters(ContextRecord* ctx, std::uint32_t units);  // and the mask of enabled units
void __TavikCheckForTexCachePartitioning(ContextRecord* ctx);
void __TavikPartitionTexCache(ContextRecord* ctx, std::uint8_t hint);
void __TavikFlushTexelCache(ContextRecord* ctx);
}
