// Blocks of compressed levels.
#pragma once

#include "client/texture/image_checks.h"

// Blocks are changed as a whole; only the last ones of a row or column may be cut by the image's edge.
GLenum checkBlocks(const TextureLevel& level, const TexelRegion& region);

// Puts the blocks of a region in their places.
void copyBlocks(const TextureLevel& level, const TexelRegion& region, const void* blocks);
