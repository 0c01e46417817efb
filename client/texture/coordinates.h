// Do texture coordinates count texels? GL has rectangles do so, the chip's units and the software filters take all
// coordinates from 0 to 1. Somebody has to divide by the size, and only one: this says who.
#pragma once

#include "client/state/stages.h"

// True: the vertex stage, whoever runs it. False: nobody has to, or the fragment program that samples the rectangle.
inline bool vertexStageScales(const ContextRecord* ctx, int unit) {
  if (fragmentStageProgrammed(ctx)) return false;
  const TextureObject* texture = ctx->texture.unit[unit].current;
  return texture && texture->targetIndex == TEXTURE_RECTANGLE;
}
