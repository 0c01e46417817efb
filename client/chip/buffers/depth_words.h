// Software access to depth and stencil buffers: the routines in the records of these buffers.
#pragma once

#include "client/context/entry/buffer_record.h"

extern "C" {
void __TavikPickSWDepthFuncs(ContextRecord* ctx, DepthBufferRecord* record, int index);
std::uint32_t __TavikDepthFetch(ContextRecord* ctx, DepthBufferRecord* record, int x, int y);
std::uint32_t __TavikDepthFetch16(ContextRecord* ctx, DepthBufferRecord* record, int x, int y);
int __TavikDepthStoreALWAYS(ContextRecord* ctx, DepthBufferRecord* record, int x, int y, std::uint32_t z);
int __TavikDepthStoreALWAYS16(ContextRecord* ctx, DepthBufferRecord* record, int x, int y, std::uint32_t z);
std::uint32_t __TavikStencilFetch(ContextRecord* ctx, StencilBufferRecord* record, int x, int y);
void __TavikStencilStore(ContextRecord* ctx, StencilBufferRecord* record, int x, int y, std::uint32_t value,
                         int facing);
}
