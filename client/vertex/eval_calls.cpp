// glEvalCoord, glEvalPoint and glEvalMesh.
#include <algorithm>

#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/vertex/evaluate.h"

namespace {

// Point i of n steps from `first` to `last`. The last point is exactly `last`.
float gridPoint(float first, float last, std::int32_t n, std::int64_t i) {
  return i == n ? last : first + (last - first) / static_cast<float>(n) * static_cast<float>(i);
}

float uAt(const ContextRecord* ctx, std::int64_t i) {
  const auto& grid = ctx->attribs.eval.grid2;
  return gridPoint(grid.u1, grid.u2, grid.nu, i);
}
float vAt(const ContextRecord* ctx, std::int64_t j) {
  const auto& grid = ctx->attribs.eval.grid2;
  return gridPoint(grid.v1, grid.v2, grid.nv, j);
}

// Null after an error.
ContextRecord* beginMesh() {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return nullptr;
  validateIfNeeded(ctx);
  return ctx;
}

// Not recorded by TIMMO, which could not replay the calls that evaluators make.
void __glZOXBeginNonTIMMO(ContextRecord* ctx, GLenum mode) {
  const DispatchTable& gl = evaluatedCalls(ctx);
  (gl.beginNonTIMMO ? gl.beginNonTIMMO : gl.Begin)(mode);
}
void endPrimitive(ContextRecord* ctx) { evaluatedCalls(ctx).End(); }

// Without a position map a mesh has no vertices, whatever its size.
constexpr std::uint32_t positionMaps = 1u << EVAL_VERTEX_3 | 1u << EVAL_VERTEX_4;

void evalMesh1(ContextRecord* ctx, GLenum primitive, GLint first, GLint last) {
  if (!(ctx->attribs.enables.map1Enables & positionMaps)) return;
  const auto& grid = ctx->attribs.eval.grid1;
  const KeepCurrentValues keep(ctx);
  __glZOXBeginNonTIMMO(ctx, primitive);
  for (std::int64_t i = first; i <= last; ++i) __glEvalMaps1(ctx, gridPoint(grid.u1, grid.u2, grid.n, i));
  endPrimitive(ctx);
}

// Caches a row of a surface's points, with which the next row of triangles begins.
class Row {
 public:
  Row(ContextRecord* ctx, std::int64_t firstColumn) : ctx_(ctx), first_(firstColumn) {}

  // Evaluates the vertex and caches it.
  void evaluate(std::int64_t i, std::int64_t j) { __glEvalMaps2(ctx_, uAt(ctx_, i), vAt(ctx_, j), slot(j)); }
  // Repeats the vertex of the previous row, if `known`.
  void repeat(std::int64_t i, std::int64_t j, bool known) {
    EvalVertexRecord* const kept = slot(j);
    if (known && kept)
      replayEvaluated(ctx_, *kept);
    else
      __glEvalMaps2(ctx_, uAt(ctx_, i), vAt(ctx_, j), nullptr);
  }

 private:
  static constexpr std::int64_t slots = 1024;
  EvalVertexRecord* slot(std::int64_t j) {
    const std::int64_t at = j > first_ ? j - first_ : first_ - j;
    return at < slots ? &records_[at] : nullptr;
  }

  ContextRecord* ctx_;
  std::int64_t first_;
  EvalVertexRecord records_[slots];
};

}  // namespace

extern "C" {

void __glEvalMesh1Point(ContextRecord* ctx, GLint i1, GLint i2) { evalMesh1(ctx, GL_POINTS, i1, i2); }
void __glEvalMesh1Line(ContextRecord* ctx, GLint i1, GLint i2) { evalMesh1(ctx, GL_LINE_STRIP, i1, i2); }

void __glEvalMesh2Point(ContextRecord* ctx, GLint i1, GLint j1, GLint i2, GLint j2) {
  __glZOXBeginNonTIMMO(ctx, GL_POINTS);
  for (std::int64_t i = i1; i <= i2; ++i)
    for (std::int64_t j = j1; j <= j2; ++j) __glEvalMaps2(ctx, uAt(ctx, i), vAt(ctx, j), nullptr);
  endPrimitive(ctx);
}

void __glEvalMesh2Fill(ContextRecord* ctx, GLint i1, GLint j1, GLint i2, GLint j2) {
  Row row(ctx, j2);
  for (std::int64_t i = i1; i < i2; ++i) {
    __glZOXBeginNonTIMMO(ctx, GL_TRIANGLE_STRIP);
    for (std::int64_t j = j2; j >= j1; --j) {
      row.repeat(i, j, i > i1);
      row.evaluate(i + 1, j);
    }
    endPrimitive(ctx);
  }
}

// Draws the two edges of each cell that meet in its first corner, and then the outer edge of the last row.
void __glEvalMesh2Line(ContextRecord* ctx, GLint i1, GLint j1, GLint i2, GLint j2) {
  for (std::int64_t i = i1; i < i2; ++i)
    for (std::int64_t j = j1; j <= j2; ++j) {
      __glZOXBeginNonTIMMO(ctx, GL_LINE_STRIP);
      if (j < j2) __glEvalMaps2(ctx, uAt(ctx, i), vAt(ctx, j + 1), nullptr);
      __glEvalMaps2(ctx, uAt(ctx, i), vAt(ctx, j), nullptr);
      __glEvalMaps2(ctx, uAt(ctx, i + 1), vAt(ctx, j), nullptr);
      endPrimitive(ctx);
    }
  __glZOXBeginNonTIMMO(ctx, GL_LINE_STRIP);
  for (std::int64_t j = j2; j >= j1; --j) __glEvalMaps2(ctx, uAt(ctx, i2), vAt(ctx, j), nullptr);
  endPrimitive(ctx);
}

void __glim_EvalMesh1(GLenum mode, GLint i1, GLint i2) {
  ContextRecord* const ctx = beginMesh();
  if (!ctx) return;
  if (mode == GL_POINT) return __glEvalMesh1Point(ctx, i1, i2);
  if (mode == GL_LINE) return __glEvalMesh1Line(ctx, i1, i2);
  __glSetError(GL_INVALID_ENUM);
}

void __glim_EvalMesh2(GLenum mode, GLint i1, GLint i2, GLint j1, GLint j2) {
  ContextRecord* const ctx = beginMesh();
  if (!ctx) return;
  const auto evaluate = mode == GL_POINT  ? __glEvalMesh2Point
                        : mode == GL_LINE ? __glEvalMesh2Line
                        : mode == GL_FILL ? __glEvalMesh2Fill
                                          : nullptr;
  if (!evaluate) return __glSetError(GL_INVALID_ENUM);
  if (!(ctx->attribs.enables.map2Enables & positionMaps)) return;
  const KeepCurrentValues keep(ctx);
  evaluate(ctx, i1, j1, i2, j2);
}

void __glim_EvalPoint1(GLint i) {
  ContextRecord* const ctx = currentContext();
  const auto& grid = ctx->attribs.eval.grid1;
  ctx->procs.evalCoord1(ctx, gridPoint(grid.u1, grid.u2, grid.n, i));
}
void __glim_EvalPoint2(GLint i, GLint j) {
  ContextRecord* const ctx = currentContext();
  ctx->procs.evalCoord2(ctx, uAt(ctx, i), vAt(ctx, j));
}

#define EVAL_COORD(letter, type)                                                                               \
  void __glim_EvalCoord1##letter(type u) { currentContext()->procs.evalCoord1(currentContext(), GLfloat(u)); } \
  void __glim_EvalCoord1##letter##v(const type* u) { __glim_EvalCoord1##letter(*u); }                          \
  void __glim_EvalCoord2##letter(type u, type v) {                                                             \
    currentContext()->procs.evalCoord2(currentContext(), GLfloat(u), GLfloat(v));                              \
  }                                                                                                            \
  void __glim_EvalCoord2##letter##v(const type* p) { __glim_EvalCoord2##letter(p[0], p[1]); }
EVAL_COORD(f, GLfloat)
EVAL_COORD(d, GLdouble)

}  // extern "C"
