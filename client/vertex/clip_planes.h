// User clip planes in the software transform.
#pragma once

#include "client/context/context.h"
#include "client/state/stages.h"

// The enabled planes that have an effect, one bit each. They are in eye space, which is unknown for ARB programs that
// compute their own positions: these are not clipped. When the result changes, `dirtyClipPlanes` must be set.
std::uint32_t clipPlanesInEffect(const ContextRecord* ctx);

// Are planes in effect that have no equivalent in clip space, because the projection has no inverse? Then the CPU has
// to transform, as the chip clips in clip space only, and `clipClipPlanes` has the planes of eye space.
bool planesStayInEyeSpace(ContextRecord* ctx);

// Position to which user planes apply. The CPU clips in clip space with the chip's order of operations, so that passes
// match even if the chip has transformed only one of them. `eye` is used instead for GLSL programs, which can write
// gl_ClipVertex, and if the planes stay in eye space.
inline auto pointToCut(const ContextRecord* ctx) {
  const bool inClipSpace = vertexStage(ctx) != VertexStage::glsl && ctx->vertex.transform.projection->matrix.invertible;
  return inClipSpace ? &SoftwareVertex::clip : &SoftwareVertex::eye;
}
// Called after a vertex program: updates `eye` if user planes apply to it.
void findPointToCut(ContextRecord* ctx, SoftwareVertex* vertex);

// Outcodes of a vertex for the user planes.
std::uint32_t userPlaneCodes(const ContextRecord* ctx, const SoftwareVertex* vertex);
