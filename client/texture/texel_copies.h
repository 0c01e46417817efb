// Pixels between a level of a texture's current face and the application's memory or the framebuffer.
#pragma once

#include "client/context/pixel/pixel_span.h"
#include "client/context/texture/texture_object.h"

extern "C" {
// The four ends: a whole level as destination or source, and the application's memory under the present pixel-store
// modes. `packed`: an image without gaps, whatever the modes say.
void __glInitTexImageStore(ContextRecord* ctx, PixelSpanInfo* info, TextureObject* texture, int level);
void __glInitTexImageGet(ContextRecord* ctx, PixelSpanInfo* info, TextureObject* texture, int level);
void __glInitTexSourceUnpack(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, int depth, GLenum format,
                             GLenum type, const void* pixels, int packed);
void __glInitTexDestPack(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, int depth, GLenum format,
                         GLenum type, void* pixels);

void __glCopyTexImage(ContextRecord* ctx, PixelSpanInfo* info, TextureObject* texture, int level);
void __glReadTexImage(ContextRecord* ctx, PixelSpanInfo* info, TextureObject* texture, int level);
}

// Both ends are described; with or without glPixelTransfer's work on the way.
void copyTexels(ContextRecord* ctx, PixelSpanInfo* info, bool transfer);

// Texels at x, y, z of the level, its border counted. A one-dimensional image lies between two rows of border.
void moveDestination(PixelSpanInfo* info, const TextureObject* texture, int level, int x, int y, int z);

// Pixel transfer is worked out when it is first needed.
void preparePixelTransfer(ContextRecord* ctx);
