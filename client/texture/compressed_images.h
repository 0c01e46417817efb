// Updates blocks of compressed levels.
#pragma once

#include "client/texture/image_checks.h"

// The region must consist of complete blocks, except at the level's right and lower edges. Returns a GL error, or 0.
GLenum checkBlocks(const TextureLevel& level, const TexelRegion& region);

// Copies the blocks of a region to the level.
void copyBlocks(const TextureLevel& level, const TexelRegion& region, const void* blocks);
