// glClipPlane. Planes are kept in eye space.
#include "client/vertex/clip_planes.h"

#include <algorithm>

#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/shaders/vertex_programs/arb_vertex_program.h"
#include "client/shaders/vertex_programs/own_positions.h"
#include "client/state/stages.h"

std::uint32_t clipPlanesInEffect(const ContextRecord* ctx) {
  const bool programmed = vertexStage(ctx) == VertexStage::arb && ctx->vertexPrograms.shaders;
  return !programmed || vertexProgramShader(ctx)->positionInvariant ? ctx->attribs.enables.clipPlaneEnables : 0;
}

namespace {

void settleInverse(ContextRecord* ctx, TransformRecord* projection) {
  if (!projection->updateInverse) return;
  __glInvertTransposeMatrix(&projection->inverseTranspose, &projection->matrix);
  ctx->procs.pickInvTransposeProcs(ctx, &projection->inverseTranspose);
  projection->updateInverse = 0;
}

}  // namespace

void findEyeForClipPlanes(ContextRecord* ctx, SoftwareVertex* vertex) {
  TransformState& transform = ctx->vertex.transform;
  float clip[4];
  std::copy_n(vertex->clip, 4, clip);
  if (transform.viewportCorrected && !ownPositionsNeedCorrection(ctx)) {
    Matrix inverse;
    __glInvertTransposeMatrix(&inverse, &transform.viewportCorrection);
    __glXForm4_PreMultiply(clip, clip, &inverse);
  }
  settleInverse(ctx, transform.projection);
  __glXForm4_PreMultiply(vertex->eye, clip, &transform.projection->inverseTranspose);
}

extern "C" void __glim_ClipPlane(GLenum plane, const GLdouble* equation) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const GLenum index = plane - GL_CLIP_PLANE0;
  if (index >= GLenum(ctx->limits.clipPlanes)) {
    __glSetError(GL_INVALID_ENUM);
    return;
  }
  float p[4] = {float(equation[0]), float(equation[1]), float(equation[2]), float(equation[3])};
  // Applications clip at a mirror in the plane y = 0. It is moved a little, so that it does not cut into objects that
  // stand on it.
  if (p[0] == 0 && p[1] == -1 && p[2] == 0 && p[3] == 0) p[3] = 0.0007f;

  planeToEye(ctx, ctx->attribs.transform.eyeClipPlanes[index], p);
  ctx->dirty.dirtyClipPlanes |= 1u << index;
  queueGroup(ctx, DIRTY_CLIP_PLANES);
  markProcs(ctx);
}
