// Which of the application's clip planes cut what is drawn now.
#pragma once

#include "client/context/context.h"
#include "client/state/stages.h"

// A bit for each plane. Planes lie in eye space, of which an ARB program that places its vertices by itself says
// nothing: none cuts these. When the answer changes, `dirtyClipPlanes` must be set.
std::uint32_t clipPlanesInEffect(const ContextRecord* ctx);

// The processor cuts in clip space, by the steps that the chip takes: a second pass must fit the first one, also where
// chip and processor have transformed one each. Programs in the shading language may have another point cut
// (gl_ClipVertex), which `eye` holds then.
inline auto pointToCut(const ContextRecord* ctx) {
  return vertexStage(ctx) == VertexStage::glsl ? &SoftwareVertex::eye : &SoftwareVertex::clip;
}
void findPointToCut(ContextRecord* ctx, SoftwareVertex* vertex);

// The codes of the application's planes outside of which a vertex lies.
std::uint32_t userPlaneCodes(const ContextRecord* ctx, const SoftwareVertex* vertex);
