// Do texture coordinates count texels? GL has rectangles do so, the chip's units and the software filters take all
// coordinates from 0 to 1. The division by the size must happen once: this says where.
#pragma once

#include "client/state/stages.h"

// True: in the vertex stage. False: nowhere, or in the fragment program that samples the rectangle.
inline bool vertexStageScales(const ContextRecord* ctx, int unit) {
  if (fragmentStageProgrammed(ctx)) return false;
  const TextureObject* texture = ctx->texture.unit[unit].current;
  return texture && texture->targetIndex == TEXTURE_RECTANGLE;
}
