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

// The point that user planes clip. The CPU clips in clip space, in the chip's order of operations: two passes must
// match even if the chip transforms one and the CPU the other. GLSL programs can specify another point (gl_ClipVertex).
// That one, and the vertex itself if the planes stay in eye space, is in `eye`.
inline auto pointToClip(const ContextRecord* ctx) {
  const bool inClipSpace = vertexStage(ctx) != VertexStage::glsl && ctx->vertex.transform.projection->matrix.invertible;
  return inClipSpace ? &SoftwareVertex::clip : &SoftwareVertex::eye;
}
// Called after a vertex program: updates `eye` if user planes apply to it.
void findPointToClip(ContextRecord* ctx, SoftwareVertex* vertex);

// Negative: the point is outside. Outcodes and clipping need the same sums, in doubles as on the chip: if a corner in
// the plane were outside for only one of two neighbours, these would not meet.
template <class Number>
double planeDistance(const float plane[4], const Number (&point)[4]) {
  double distance = 0;
  for (int i = 0; i < 4; ++i) distance += double{plane[i]} * point[i];
  return distance;
}

// Outcodes of a vertex for the user planes.
std::uint32_t userPlaneCodes(const ContextRecord* ctx, const SoftwareVertex* vertex);
