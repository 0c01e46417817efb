// Copies pixels between a level of a texture's current face and application memory or the framebuffer.
#pragma once

#include "client/context/pixel/pixel_span.h"
#include "client/context/texture/texture_object.h"

extern "C" {
// Describe the source or the destination of a copy: a complete level, or application memory with the current
// pixel-store modes. `packed`: tightly packed pixels, for which the modes are ignored.
void __glInitTexImageStore(ContextRecord* ctx, PixelSpanInfo* info, TextureObject* texture, int level);
void __glInitTexImageGet(ContextRecord* ctx, PixelSpanInfo* info, TextureObject* texture, int level);
void __glInitTexSourceUnpack(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, int depth, GLenum format,
                             GLenum type, const void* pixels, int packed);
void __glInitTexDestPack(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, int depth, GLenum format,
                         GLenum type, void* pixels);

void __glCopyTexImage(ContextRecord* ctx, PixelSpanInfo* info, TextureObject* texture, int level);
void __glReadTexImage(ContextRecord* ctx, PixelSpanInfo* info, TextureObject* texture, int level);
}

// Copies pixels as described by `info`, with or without pixel transfer.
void copyTexels(ContextRecord* ctx, PixelSpanInfo* info, bool transfer);

// Sets the destination to texel x, y, z of the level, counted from its border. One-dimensional levels are stored with a
// border row above and below.
void moveDestination(PixelSpanInfo* info, const TextureObject* texture, int level, int x, int y, int z);

// Selects the procedures for pixel transfer if its state has changed.
void preparePixelTransfer(ContextRecord* ctx);
