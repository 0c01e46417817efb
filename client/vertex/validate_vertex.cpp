// Computes attributes of single software vertices on demand: only those that are needed and have not been computed yet.
#include <algorithm>
#include <optional>

#include "client/context/context.h"
#include "client/context/entry/locks.h"
#include "client/context/vertex/weights.h"
#include "client/state/fog_factor.h"
#include "client/texture/coordinates.h"
#include "client/vertex/clip_planes.h"
#include "client/vertex/vertex_pipeline.h"

namespace {

template <int size>
void transformPoint(float result[4], const float* point, const Matrix& matrix) {
  (size == 2 ? matrix.xf2 : size == 3 ? matrix.xf3 : matrix.xf4)(result, point, &matrix);
}

const float* positionFor(const ContextRecord* ctx, const SoftwareVertex* vertex, int unit) {
  return ctx->vertex.transform.vertexUnitStream[unit] ? vertex->obj1 : vertex->obj;
}

template <int size>
void blendedEye(const ContextRecord* ctx, SoftwareVertex* vertex) {
  blend(ctx, vertex->weights, vertex->eye, [&](int unit, float* eye) {
    transformPoint<size>(eye, positionFor(ctx, vertex, unit), ctx->vertex.transform.modelview[unit]->matrix);
  });
}

void eyeNormal(ContextRecord* ctx, SoftwareVertex* vertex) {
  TransformRecord* modelview = ctx->vertex.transform.modelview[0];
  __glComputeEyeInObject(ctx, modelview);
  const Matrix& inverse = modelview->inverseTranspose;
  float* normal = vertex->normal;
  normal[3] = planeConstant(inverse, vertex->obj, normal);
  float eye[4];
  inverse.xf3(eye, normal, &inverse);
  const EnableFlags& flags = ctx->attribs.enables.flags;
  if (flags[ENABLE_NORMALIZE])
    __glNormalize(normal, eye);
  else if (flags[ENABLE_RESCALE_NORMAL])
    __glScaleVector(normal, modelview->rescaleFactor, eye);
  else
    std::copy_n(eye, 4, normal);
  vertex->flags |= VERTEX_NORMAL;  // lighting reads this flag
}

template <int size, bool blended>
void validate(ContextRecord* ctx, SoftwareVertex* vertex, std::uint32_t needs) {
  needs &= ~vertex->flags;
  if (needs & VERTEX_EYE) {
    if (blended)
      blendedEye<size>(ctx, vertex);
    else
      transformPoint<size>(vertex->eye, vertex->obj, ctx->vertex.transform.modelview[0]->matrix);
  }
  if (needs & VERTEX_NORMAL) blended ? __glMultiModelXFormNormal(ctx, vertex) : eyeNormal(ctx, vertex);
  if (needs & VERTEX_WINDOW) __glXformToWindow(ctx, vertex);
  if (needs & VERTEX_FOG)
    vertex->fog = hasFragmentFog(ctx) ? fogDistanceForFragments(ctx, *vertex) : ctx->procs.fogVertex(ctx, vertex);
  if (needs & VERTEX_TEXTURE) {
    const std::uint32_t sets = vertexTextureSets(ctx);
    calcTextureSets(ctx, vertex, sets);
    normaliseInVertexStage(ctx, vertex, sets);
  }
  if (needs & VERTEX_FRONT_COLOR) ctx->procs.calcColor[0](ctx, 0, vertex);
  if (needs & VERTEX_BACK_COLOR) ctx->procs.calcColor[1](ctx, 1, vertex);
  vertex->flags |= needs;
}

template <int size>
void blendedPoint(ContextRecord* ctx, float result[4], const float* v) {
  blend(ctx, ctx->attribs.current.weight, result,
        [&](int unit, float* point) { transformPoint<size>(point, v, ctx->vertex.transform.modelview[unit]->mvp); });
}

}  // namespace

void pickVertexValidation(ContextRecord* ctx) {
  ContextProcTable& procs = ctx->procs;
  procs.clipCheck = clipPlanesInEffect(ctx) ? __glClipCheckAll : __glClipCheckFrustum;
  const bool blended = ctx->attribs.enables.flags[ENABLE_VERTEX_BLEND];
  procs.validateVertex[0] = nop;
  procs.validateVertex[1] = blended ? __glMultiValidateVertex2 : __glValidateVertex2;
  procs.validateVertex[2] = blended ? __glMultiValidateVertex3 : __glValidateVertex3;
  procs.validateVertex[3] = blended ? __glMultiValidateVertex4 : __glValidateVertex4;
}

extern "C" {

void __glValidateVertex2(ContextRecord* ctx, SoftwareVertex* v, std::uint32_t needs) {
  validate<2, false>(ctx, v, needs);
}
void __glValidateVertex3(ContextRecord* ctx, SoftwareVertex* v, std::uint32_t needs) {
  validate<3, false>(ctx, v, needs);
}
void __glValidateVertex4(ContextRecord* ctx, SoftwareVertex* v, std::uint32_t needs) {
  validate<4, false>(ctx, v, needs);
}
void __glMultiValidateVertex2(ContextRecord* ctx, SoftwareVertex* v, std::uint32_t needs) {
  validate<2, true>(ctx, v, needs);
}
void __glMultiValidateVertex3(ContextRecord* ctx, SoftwareVertex* v, std::uint32_t needs) {
  validate<3, true>(ctx, v, needs);
}
void __glMultiValidateVertex4(ContextRecord* ctx, SoftwareVertex* v, std::uint32_t needs) {
  validate<4, true>(ctx, v, needs);
}

void __glXformToWindow(ContextRecord* ctx, SoftwareVertex* vertex) {
  if (vertex->flags & VERTEX_CLIP_CODES) return;
  setWindow(ctx, vertex);
  vertex->flags |= VERTEX_WINDOW;
}

void __glMultiModelXFormNormal(ContextRecord* ctx, SoftwareVertex* vertex) {
  const EnableFlags& flags = ctx->attribs.enables.flags;
  float sum[4];
  blend(ctx, vertex->weights, sum, [&](int unit, float* eye) {
    TransformRecord* modelview = ctx->vertex.transform.modelview[unit];
    __glComputeEyeInObject(ctx, modelview);
    const Matrix& inverse = modelview->inverseTranspose;
    float n[4];
    std::copy_n(ctx->vertex.transform.vertexUnitStream[unit] ? vertex->normal1 : vertex->normal, 4, n);
    if (flags[ENABLE_RESCALE_NORMAL] && !flags[ENABLE_NORMALIZE])  // the chip has only one factor
      __glScaleVector(n, ctx->vertex.transform.modelview[0]->rescaleFactor, n);
    n[3] = planeConstant(inverse, positionFor(ctx, vertex, unit), n);
    inverse.xf3(eye, n, &inverse);
  });
  if (flags[ENABLE_NORMALIZE])
    __glNormalize(vertex->normal, sum);
  else
    std::copy_n(sum, 4, vertex->normal);
  vertex->flags |= VERTEX_NORMAL;
}

void __glMultiModelXForm2MVP(ContextRecord* ctx, float result[4], const float v[2]) { blendedPoint<2>(ctx, result, v); }
void __glMultiModelXForm3MVP(ContextRecord* ctx, float result[4], const float v[3]) { blendedPoint<3>(ctx, result, v); }
void __glMultiModelXForm4MVP(ContextRecord* ctx, float result[4], const float v[4]) { blendedPoint<4>(ctx, result, v); }

std::int32_t __glClipCheckFrustum(ContextRecord*, SoftwareVertex* vertex) {
  const std::uint32_t codes = frustumCodes(vertex->clip);
  vertex->flags |= codes;
  return static_cast<std::int32_t>(codes);
}

std::int32_t __glClipCheckAll(ContextRecord* ctx, SoftwareVertex* vertex) {
  const std::uint32_t codes = __glClipCheckFrustum(ctx, vertex) | userPlaneCodes(ctx, vertex);
  vertex->flags |= codes;
  return std::int32_t(codes);
}

void __glGenericPickVertexProcs(ContextRecord* ctx) {
  pickVertexValidation(ctx);
  if (vertexStageProgrammed(ctx))
    __glVertexShaderPickVcacheProcs(ctx);
  else if (ctx->attribs.enables.flags[ENABLE_VERTEX_BLEND])
    __glMultiPickVcacheProcs(ctx);
  else
    ctx->procs.pickVcacheProcs(ctx);
}

}  // extern "C"
