// User clip planes in the software transform.
#pragma once

#include "client/context/context.h"
#include "client/state/stages.h"

// The enabled planes that have an effect, one bit each. They are in eye space, which is unknown for ARB programs that
// compute their own positions: these are not clipped. When the result changes, `dirtyClipPlanes` must be set.
std::uint32_t clipPlanesInEffect(const ContextRecord* ctx);

// The processor cuts in clip space, by the steps that the chip takes: a second pass must fit the first one, also where
// chip and processor have transformed one each. Programs in the shading language may have another point cut
// (gl_ClipVertex), which `eye` holds then.
inline auto pointToCut(const ContextRecord* ctx) {
  return vertexStage(ctx) == VertexStage::glsl ? &SoftwareVertex::eye : &SoftwareVertex::clip;
}
void findPointToCut(ContextRecord* ctx, SoftwareVertex* vertex);

// Outcodes of a vertex for the user planes.
std::uint32_t userPlaneCodes(const ContextRecord* ctx, const SoftwareVertex* vertex);
