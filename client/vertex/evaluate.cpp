#include "client/vertex/evaluate.h"

#include <algorithm>

#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/vertex/bernstein.h"

namespace {

// Bernstein basis at one parameter, computed once for all maps of the same order.
struct Basis {
  int order = 0;
  bool derived = false;
  float values[maxBernsteinOrder], derivatives[maxBernsteinOrder];

  void at(int n, float t, bool withDerivatives) {
    if (order == n && t == parameter && (derived || !withDerivatives)) return;
    order = n;
    parameter = t;
    derived = withDerivatives;
    if (derived)
      __glComputeBernsteinDerivs(n, t, values, derivatives);
    else
      __glComputeBernstein(n, t, values);
  }

 private:
  float parameter = 0;
};

float fraction(float value, float first, float last) { return (value - first) / (last - first); }

void __glEvaluate1(const EvaluatorState& eval, int index, Basis& basis, float u, float* out) {
  const EvalMap1Desc& map = eval.map1[index];
  basis.at(map.order, fraction(u, map.u1, map.u2), false);
  std::fill_n(out, map.k, 0.0f);
  const float* point = eval.map1Points[index];
  for (int j = 0; j < map.order; ++j, point += map.k)
    for (int c = 0; c < map.k; ++c) out[c] += point[c] * basis.values[j];
}

// Weighted sum of a surface's control points.
void weigh(const EvalMap2Desc& map, const float* points, const float* uWeights, const float* vWeights, float* out) {
  std::fill_n(out, map.k, 0.0f);
  for (int i = 0; i < map.uOrder; ++i) {
    float row[4] = {};
    for (int j = 0; j < map.vOrder; ++j, points += map.k)
      for (int c = 0; c < map.k; ++c) row[c] += points[c] * vWeights[j];
    for (int c = 0; c < map.k; ++c) out[c] += row[c] * uWeights[i];
  }
}

struct SurfacePoint {
  const EvaluatorState& eval;
  float u, v;
  Basis inU, inV;

  void __glEvaluate2(int index, float* out) {
    const EvalMap2Desc& map = prepare(index, false);
    weigh(map, eval.map2Points[index], inU.values, inV.values, out);
  }
  void __glEvaluate2Derivs(int index, float* out, float* alongU, float* alongV) {
    const EvalMap2Desc& map = prepare(index, true);
    const float* const points = eval.map2Points[index];
    weigh(map, points, inU.values, inV.values, out);
    weigh(map, points, inU.derivatives, inV.values, alongU);
    weigh(map, points, inU.values, inV.derivatives, alongV);
  }

 private:
  const EvalMap2Desc& prepare(int index, bool derived) {
    const EvalMap2Desc& map = eval.map2[index];
    inU.at(map.uOrder, fraction(u, map.u1, map.u2), derived);
    inV.at(map.vOrder, fraction(v, map.v1, map.v2), derived);
    return map;
  }
};

// GL_AUTO_NORMAL: perpendicular to the surface. For homogeneous positions this takes the division by w into account.
void surfaceNormal(const float* position, const float* alongU, const float* alongV, bool homogeneous, float* normal) {
  float u[3], v[3];
  for (int c = 0; c < 3; ++c) {
    u[c] = homogeneous ? position[3] * alongU[c] - alongU[3] * position[c] : alongU[c];
    v[c] = homogeneous ? position[3] * alongV[c] - alongV[3] * position[c] : alongV[c];
  }
  const float cross[3] = {u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]};
  __glNormalize(normal, cross);
}

void callTexCoord(const DispatchTable& gl, int coordinates, const float* v) {
  void (*const calls[])(const GLfloat*) = {gl.TexCoord1fv, gl.TexCoord2fv, gl.TexCoord3fv, gl.TexCoord4fv};
  calls[coordinates - 1](v);
}

// The enabled map with the most components; 0: none.
int texCoordMap(std::uint32_t enabled) {
  for (int map = EVAL_TEXCOORD_4; map >= EVAL_TEXCOORD_1; --map)
    if (enabled >> map & 1) return map;
  return 0;
}

}  // namespace

// With GL_COMPILE_AND_EXECUTE, the display list records the evaluator call itself. The calls that result from it are
// only executed.
const DispatchTable& evaluatedCalls(const ContextRecord* ctx) {
  const DispatchState& dispatch = ctx->dispatch;
  return dispatch.currentDispatch == &dispatch.listCompileDispatch ? dispatch.immediateDispatch
                                                                   : *dispatch.currentDispatch;
}

KeepCurrentValues::KeepCurrentValues(ContextRecord* ctx) : ctx_(ctx) {
  if (ctx->chip.updateDeferredState) ctx->chip.updateDeferredState(ctx);
  const CurrentAttributes& current = ctx->attribs.current;
  std::copy_n(current.color, 4, color_);
  std::copy_n(current.streamNormal[0], 4, normal_);
  std::copy_n(current.texCoord[0], 4, texCoord_);
}

KeepCurrentValues::~KeepCurrentValues() {
  const DispatchTable& gl = evaluatedCalls(ctx_);
  gl.Color4fv(color_);
  gl.Normal3fv(normal_);
  gl.TexCoord4fv(texCoord_);
}

void replayEvaluated(ContextRecord* ctx, const EvalVertexRecord& record) {
  const DispatchTable& gl = evaluatedCalls(ctx);
  if (record.has & EvalVertexRecord::COLOR) gl.Color4fv(record.color);
  if (record.has & EvalVertexRecord::TEXCOORD) callTexCoord(gl, record.coordinates, record.texCoord);
  if (record.has & EvalVertexRecord::NORMAL) gl.Normal3fv(record.normal);
  if (record.has & EvalVertexRecord::VERTEX_4)
    gl.Vertex4fv(record.position);
  else if (record.has & EvalVertexRecord::VERTEX_3)
    gl.Vertex3fv(record.position);
}

extern "C" {

void __glEvalMaps1(ContextRecord* ctx, float u) {
  const EvaluatorState& eval = ctx->vertex.eval;
  const std::uint32_t enabled = ctx->attribs.enables.map1Enables;
  const DispatchTable& gl = evaluatedCalls(ctx);
  Basis basis;
  float out[4];
  const auto evaluate = [&](int map) { __glEvaluate1(eval, map, basis, u, out); };
  if (enabled >> EVAL_COLOR & 1) evaluate(EVAL_COLOR), gl.Color4fv(out);
  if (const int map = texCoordMap(enabled)) evaluate(map), callTexCoord(gl, map - EVAL_TEXCOORD_1 + 1, out);
  if (enabled >> EVAL_NORMAL & 1) evaluate(EVAL_NORMAL), gl.Normal3fv(out);
  if (enabled >> EVAL_VERTEX_4 & 1)
    evaluate(EVAL_VERTEX_4), gl.Vertex4fv(out);
  else if (enabled >> EVAL_VERTEX_3 & 1)
    evaluate(EVAL_VERTEX_3), gl.Vertex3fv(out);
}

void __glEvalMaps2(ContextRecord* ctx, float u, float v, EvalVertexRecord* record) {
  const std::uint32_t enabled = ctx->attribs.enables.map2Enables;
  SurfacePoint point = {ctx->vertex.eval, u, v, {}, {}};
  EvalVertexRecord own;
  EvalVertexRecord& out = record ? *record : own;
  out.has = 0;

  const bool homogeneous = enabled >> EVAL_VERTEX_4 & 1;
  const int position = homogeneous ? EVAL_VERTEX_4 : enabled >> EVAL_VERTEX_3 & 1 ? EVAL_VERTEX_3 : -1;
  if (ctx->attribs.enables.flags[ENABLE_AUTO_NORMAL]) {
    if (position >= 0) {
      float alongU[4], alongV[4];
      point.__glEvaluate2Derivs(position, out.position, alongU, alongV);
      surfaceNormal(out.position, alongU, alongV, homogeneous, out.normal);
      out.has |= EvalVertexRecord::NORMAL;
    }
  } else {
    if (enabled >> EVAL_NORMAL & 1) {
      point.__glEvaluate2(EVAL_NORMAL, out.normal);
      out.has |= EvalVertexRecord::NORMAL;
    }
    if (position >= 0) point.__glEvaluate2(position, out.position);
  }
  if (position >= 0) out.has |= homogeneous ? EvalVertexRecord::VERTEX_4 : EvalVertexRecord::VERTEX_3;
  if (enabled >> EVAL_COLOR & 1) {
    point.__glEvaluate2(EVAL_COLOR, out.color);
    out.has |= EvalVertexRecord::COLOR;
  }
  if (const int map = texCoordMap(enabled)) {
    point.__glEvaluate2(map, out.texCoord);
    out.coordinates = map - EVAL_TEXCOORD_1 + 1;
    out.has |= EvalVertexRecord::TEXCOORD;
  }
  replayEvaluated(ctx, out);
}

void __glDoEvalCoord1(ContextRecord* ctx, float u) {
  const KeepCurrentValues keep(ctx);
  __glEvalMaps1(ctx, u);
}
void __glDoEvalCoord2(ContextRecord* ctx, float u, float v) {
  const KeepCurrentValues keep(ctx);
  __glEvalMaps2(ctx, u, v, nullptr);
}

}  // extern "C"
