// Maps and grids of the evaluators.
#include <algorithm>
#include <cstring>

#include "client/context/state/setter.h"
#include "client/context/vertex/evaluator.h"
#include "client/dispatch/gl_routines.h"

namespace {

constexpr int maxOrder = 30;

struct MapDefaults {
  std::int32_t k;
  float point[4];
};
constexpr MapDefaults mapDefaults[evalMapCount] = {
    {4, {1, 1, 1, 1}}, {1, {1}},          {3, {0, 0, 1}}, {1, {}},           {2, {}},
    {3, {}},           {4, {0, 0, 0, 1}}, {3, {}},        {4, {0, 0, 0, 1}},
};

bool isOrder(GLint order) { return order >= 1 && order <= maxOrder; }
GLenum mapTargetError(const ContextRecord* ctx, GLenum target, GLenum first) {
  if (ctx->attribs.texture.activeUnit) return GL_INVALID_OPERATION;
  return target < first || target >= first + evalMapCount ? GL_INVALID_ENUM : GL_NO_ERROR;
}

// Reallocates `points` for `count` values. False: out of memory, nothing has changed.
bool resize(ContextRecord* ctx, float*& points, std::int32_t count) {
  void* const memory = ctx->imports.realloc(points, static_cast<std::size_t>(count) * sizeof(float));
  if (memory)
    points = static_cast<float*>(memory);
  else
    __glSetError(GL_OUT_OF_MEMORY);
  return memory;
}

template <class T>
void fillPoints(std::int32_t k, GLint order, std::ptrdiff_t stride, const T* source, float* destination) {
  for (GLint j = 0; j < order; ++j, source += stride, destination += k)
    for (std::int32_t c = 0; c < k; ++c) destination[c] = static_cast<float>(source[c]);
}

template <class T>
void defineMap1(ContextRecord* ctx, GLenum target, float u1, float u2, GLint stride, GLint order, const T* points) {
  if (!ctx->attribs.texture.activeUnit && target - GL_MAP1_COLOR_4 < evalMapCount &&
      stride < __icd_glEvalComputeK(target))
    return __glSetError(GL_INVALID_VALUE);
  const EvalMap1Desc* const map = __icd_glSetUpMap1(ctx, target, order, u1, u2);
  if (map) fillPoints(map->k, order, stride, points, ctx->vertex.eval.map1Points[target - GL_MAP1_COLOR_4]);
}

template <class T>
void defineMap2(ContextRecord* ctx, GLenum target, float u1, float u2, GLint uStride, GLint uOrder, float v1, float v2,
                GLint vStride, GLint vOrder, const T* points) {
  if (!ctx->attribs.texture.activeUnit && target - GL_MAP2_COLOR_4 < evalMapCount &&
      std::min(uStride, vStride) < __icd_glEvalComputeK(target))
    return __glSetError(GL_INVALID_VALUE);
  const EvalMap2Desc* const map = __icd_glSetUpMap2(ctx, target, uOrder, vOrder, u1, u2, v1, v2);
  if (!map) return;
  float* const out = ctx->vertex.eval.map2Points[target - GL_MAP2_COLOR_4];
  for (GLint i = 0; i < uOrder; ++i)
    fillPoints(map->k, vOrder, vStride, points + static_cast<std::ptrdiff_t>(i) * uStride, out + i * vOrder * map->k);
}

}  // namespace

extern "C" {

std::int32_t __icd_glEvalComputeK(GLenum target) {
  if (target >= GL_MAP1_COLOR_4 && target <= GL_MAP1_VERTEX_4) return mapDefaults[target - GL_MAP1_COLOR_4].k;
  if (target >= GL_MAP2_COLOR_4 && target <= GL_MAP2_VERTEX_4) return mapDefaults[target - GL_MAP2_COLOR_4].k;
  return -1;
}
std::int32_t __icd_glMap1_size(std::int32_t k, GLint order) { return k * order; }
std::int32_t __icd_glMap2_size(std::int32_t k, GLint uOrder, GLint vOrder) { return k * uOrder * vOrder; }

void __icd_glFillMap1f(std::int32_t k, GLint order, GLint stride, const GLfloat* source, GLfloat* out) {
  fillPoints(k, order, stride, source, out);
}
void __icd_glFillMap1d(std::int32_t k, GLint order, GLint stride, const GLdouble* source, GLfloat* out) {
  fillPoints(k, order, stride, source, out);
}
void __icd_glFillMap2f(std::int32_t k, GLint uOrder, GLint vOrder, GLint uStride, GLint vStride, const GLfloat* source,
                       GLfloat* out) {
  for (GLint i = 0; i < uOrder; ++i, source += uStride, out += vOrder * k) fillPoints(k, vOrder, vStride, source, out);
}
void __icd_glFillMap2d(std::int32_t k, GLint uOrder, GLint vOrder, GLint uStride, GLint vStride, const GLdouble* source,
                       GLfloat* out) {
  for (GLint i = 0; i < uOrder; ++i, source += uStride, out += vOrder * k) fillPoints(k, vOrder, vStride, source, out);
}

EvalMap1Desc* __icd_glSetUpMap1(ContextRecord* ctx, GLenum target, GLint order, float u1, float u2) {
  if (const GLenum error = mapTargetError(ctx, target, GL_MAP1_COLOR_4)) return __glSetError(error), nullptr;
  if (u1 == u2 || !isOrder(order)) return __glSetError(GL_INVALID_VALUE), nullptr;
  const GLenum index = target - GL_MAP1_COLOR_4;
  EvalMap1Desc& map = ctx->vertex.eval.map1[index];
  if (!resize(ctx, ctx->vertex.eval.map1Points[index], __icd_glMap1_size(map.k, order))) return nullptr;
  map.order = order;
  map.u1 = u1;
  map.u2 = u2;
  return &map;
}

EvalMap2Desc* __icd_glSetUpMap2(ContextRecord* ctx, GLenum target, GLint uOrder, GLint vOrder, float u1, float u2,
                                float v1, float v2) {
  if (const GLenum error = mapTargetError(ctx, target, GL_MAP2_COLOR_4)) return __glSetError(error), nullptr;
  if (u1 == u2 || v1 == v2 || !isOrder(uOrder) || !isOrder(vOrder)) return __glSetError(GL_INVALID_VALUE), nullptr;
  const GLenum index = target - GL_MAP2_COLOR_4;
  EvalMap2Desc& map = ctx->vertex.eval.map2[index];
  if (!resize(ctx, ctx->vertex.eval.map2Points[index], __icd_glMap2_size(map.k, uOrder, vOrder))) return nullptr;
  map = {map.k, uOrder, vOrder, u1, u2, v1, v2};
  return &map;
}

void __gllei_Map1f(ContextRecord* ctx, GLenum target, GLfloat u1, GLfloat u2, GLint stride, GLint order,
                   const GLfloat* points) {
  const std::int32_t k = __icd_glEvalComputeK(target);
  if (stride < k) return __glSetError(GL_INVALID_VALUE);
  defineMap1(ctx, target, u1, u2, k, order, points);  // display lists store the points without gaps
}
void __gllei_Map2f(ContextRecord* ctx, GLenum target, GLfloat u1, GLfloat u2, GLint uStride, GLint uOrder, GLfloat v1,
                   GLfloat v2, GLint vStride, GLint vOrder, const GLfloat* points) {
  const std::int32_t k = __icd_glEvalComputeK(target);
  if (uStride < k || vStride < k) return __glSetError(GL_INVALID_VALUE);
  // vOrder is clamped, so that the stride cannot overflow; defineMap2 rejects invalid orders.
  defineMap2(ctx, target, u1, u2, k * std::clamp(vOrder, 1, maxOrder), uOrder, v1, v2, k, vOrder, points);
}

void __glim_Map1f(GLenum target, GLfloat u1, GLfloat u2, GLint stride, GLint order, const GLfloat* points) {
  if (ContextRecord* ctx = contextOutsideBegin()) defineMap1(ctx, target, u1, u2, stride, order, points);
}
void __glim_Map1d(GLenum target, GLdouble u1, GLdouble u2, GLint stride, GLint order, const GLdouble* points) {
  if (ContextRecord* ctx = contextOutsideBegin())
    defineMap1(ctx, target, static_cast<float>(u1), static_cast<float>(u2), stride, order, points);
}
void __glim_Map2f(GLenum target, GLfloat u1, GLfloat u2, GLint uStride, GLint uOrder, GLfloat v1, GLfloat v2,
                  GLint vStride, GLint vOrder, const GLfloat* points) {
  if (ContextRecord* ctx = contextOutsideBegin())
    defineMap2(ctx, target, u1, u2, uStride, uOrder, v1, v2, vStride, vOrder, points);
}
void __glim_Map2d(GLenum target, GLdouble u1, GLdouble u2, GLint uStride, GLint uOrder, GLdouble v1, GLdouble v2,
                  GLint vStride, GLint vOrder, const GLdouble* points) {
  if (ContextRecord* ctx = contextOutsideBegin())
    defineMap2(ctx, target, static_cast<float>(u1), static_cast<float>(u2), uStride, uOrder, static_cast<float>(v1),
               static_cast<float>(v2), vStride, vOrder, points);
}

void __glim_MapGrid1f(GLint n, GLfloat u1, GLfloat u2) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  if (n <= 0) return __glSetError(GL_INVALID_VALUE);
  ctx->attribs.eval.grid1 = {u1, u2, n};
}
void __glim_MapGrid1d(GLint n, GLdouble u1, GLdouble u2) {
  __glim_MapGrid1f(n, static_cast<float>(u1), static_cast<float>(u2));
}
void __glim_MapGrid2f(GLint nu, GLfloat u1, GLfloat u2, GLint nv, GLfloat v1, GLfloat v2) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  if (nu <= 0 || nv <= 0) return __glSetError(GL_INVALID_VALUE);
  ctx->attribs.eval.grid2 = {u1, u2, nu, v1, v2, nv};
}
void __glim_MapGrid2d(GLint nu, GLdouble u1, GLdouble u2, GLint nv, GLdouble v1, GLdouble v2) {
  __glim_MapGrid2f(nu, static_cast<float>(u1), static_cast<float>(u2), nv, static_cast<float>(v1),
                   static_cast<float>(v2));
}

void __glInitEvaluatorState(ContextRecord* ctx) {
  EvaluatorState& eval = ctx->vertex.eval;
  for (int i = 0; i < evalMapCount; ++i) {
    const MapDefaults& defaults = mapDefaults[i];
    eval.map1[i] = {defaults.k, 1, 0, 1};
    eval.map2[i] = {defaults.k, 1, 1, 0, 1, 0, 1};
    for (float** points : {&eval.map1Points[i], &eval.map2Points[i]})
      if (resize(ctx, *points, defaults.k))
        std::memcpy(*points, defaults.point, static_cast<std::size_t>(defaults.k) * sizeof(float));
  }
  ctx->attribs.eval = {};
}

void __glFreeEvaluatorState(ContextRecord* ctx) {
  EvaluatorState& eval = ctx->vertex.eval;
  for (int i = 0; i < evalMapCount; ++i)
    for (float** points : {&eval.map1Points[i], &eval.map2Points[i]}) {
      ctx->imports.free(*points);
      *points = nullptr;
    }
}

}  // extern "C"
