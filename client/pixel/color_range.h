// What colours run up to on their way into the draw buffer, and its reciprocals. 1 where no buffer takes colours.
#pragma once

#include "client/context/context.h"

inline constexpr float colorsToOne[4] = {1, 1, 1, 1};

inline const float* bufferScale(const ContextRecord* ctx) {
  const ColorBufferRecord* record = ctx->procs.drawBufferRecord[0];
  return record && record->scale[0] ? record->scale : colorsToOne;
}
inline const float* inverseBufferScale(const ContextRecord* ctx) {
  const ColorBufferRecord* record = ctx->procs.drawBufferRecord[0];
  return record && record->scale[0] ? record->inverseScale : colorsToOne;
}
