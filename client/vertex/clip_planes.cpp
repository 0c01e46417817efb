// glClipPlane. Planes are kept in eye space, and in clip space too while the chip clips there.
#include "client/vertex/clip_planes.h"

#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/shaders/vertex_programs/arb_vertex_program.h"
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
  TransformRecord* const projection = ctx->vertex.transform.projection;
  settleInverse(ctx, projection);
  __glXForm4_PreMultiply(vertex->eye, vertex->clip, &projection->inverseTranspose);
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

  TransformState& transform = ctx->vertex.transform;
  TransformAttribs& attribs = ctx->attribs.transform;
  float* eyePlane = attribs.eyeClipPlanes[index];
  planeToEye(ctx, eyePlane, p);
  if (transform.clipSpacePlanes) {
    TransformRecord* projection = transform.projection;
    settleInverse(ctx, projection);
    if (projection->matrix.invertible)
      projection->inverseTranspose.xf4(attribs.clipClipPlanes[index], eyePlane, &projection->inverseTranspose);
  }
  ctx->dirty.dirtyClipPlanes |= 1u << index;
  queueGroup(ctx, DIRTY_CLIP_PLANES);
  markProcs(ctx);
}
