// Triangles in software: which face is seen and in which colours, and then the rows of pixels between the edges.
#include "client/context/swrast/raster_procs.h"
#include "client/swrast/triangle_setup.h"

namespace {

void fillSpan(ContextRecord* ctx, int row, int from, int to) {
  SpanRecord& span = ctx->soft.span;
  span.y = row;
  span.x = from;
  span.length = to - from;
  ctx->procs.span.runSpan(ctx);
}

// From pixel `from` to before `to`, in as many spans as the arrays ask for.
void fillRow(ContextRecord* ctx, const Interpolants& values, int row, int from, int to) {
  SpanRecord& span = ctx->soft.span;
  if (from != span.left.x) values.advance(span, from - span.left.x);
  for (int x = from; x < to; x += span.arrayLength) {
    if (x != from) values.advance(span, span.arrayLength);
    fillSpan(ctx, row, x, std::min(x + span.arrayLength, to));
  }
}

void __glFillTrapezoid(ContextRecord* ctx, const Interpolants& values, int first, int end) {
  SpanRecord& span = ctx->soft.span;
  const auto& clip = ctx->vertex.transform.clipBox;
  for (int row = first; row < std::min(end, clip.y1); ++row) {
    const int from = std::max(span.left.x, clip.x0), to = std::min(span.right.x, clip.x1);
    if (row >= clip.y0 && from < to) {
      if (from == span.left.x && to - from <= span.arrayLength) {
        fillSpan(ctx, row, from, to);
      } else {
        const SpanStart start(values, span);
        fillRow(ctx, values, row, from, to);
      }
    }
    values.step(span, stepEdge(span.left));
    stepEdge(span.right);
  }
}

void render(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c) {
  const TriangleFace face(ctx, a, b, c);
  if (face.empty() || face.culled() || !ctx->procs.fillTriangle) return;
  const FaceColors colors(ctx, face, a, b, c);
  ctx->procs.fillTriangle(ctx, a, b, c);
}

}  // namespace

extern "C" {

void __glFillTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c) {
  if (!isNearWindow(a) || !isNearWindow(b) || !isNearWindow(c)) return;
  startTriangle(ctx, a, b, c);
  SoftwareVertex* corners[] = {a, b, c};
  sortByRow(corners);
  const Interpolants values(ctx, corners);
  walkTriangle(ctx, values, [&](int first, int end) { __glFillTrapezoid(ctx, values, first, end); });
}

void __glFillOffsetTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c) {
  const PolygonOffset offset(ctx, a, b, c);
  __glFillTriangle(ctx, a, b, c);
}

void __glDontRenderTriangle(ContextRecord*, SoftwareVertex*, SoftwareVertex*, SoftwareVertex*, std::uint8_t) {}

void __glRenderSmoothTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c,
                              std::uint8_t) {
  render(ctx, a, b, c);
}
void __glRenderFlatTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c, std::uint8_t) {
  render(ctx, a, b, c);
}

void __glRenderTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c, std::uint8_t) {
  const TriangleFace face(ctx, a, b, c);
  if (face.culled()) return;
  const FaceColors colors(ctx, face, a, b, c);
  ctx->soft.span.facing = face.front();
  switch (face.mode()) {
    case FACE_POINTS:
      return ctx->procs.renderPointTriangle(ctx, a, b, c);
    case FACE_LINES:
      return ctx->procs.renderLineTriangle(ctx, a, b, c);
    case FACE_FILLED:
      if (!face.empty() && ctx->procs.fillTriangle) ctx->procs.fillTriangle(ctx, a, b, c);
  }
}

// The chip has been waited for already.
void __glRenderLineTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c) {
  ctx->soft.line.joinedBefore = ctx->soft.line.joinedAfter = true;
  if (a->flags & VERTEX_EDGE) ctx->procs.lineProc(ctx, a, b);
  if (b->flags & VERTEX_EDGE) ctx->procs.lineProc(ctx, b, c);
  if (c->flags & VERTEX_EDGE) ctx->procs.lineProc(ctx, c, a);
}

void __glRenderPointTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c) {
  for (SoftwareVertex* vertex : {a, b, c})
    if (showsCorner(vertex)) ctx->procs.pointProc(ctx, vertex);
}

void __glRenderOffsetLineTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c) {
  const PolygonOffset offset(ctx, a, b, c);
  __glRenderLineTriangle(ctx, a, b, c);
}

void __glRenderOffsetPointTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c) {
  const PolygonOffset offset(ctx, a, b, c);
  __glRenderPointTriangle(ctx, a, b, c);
}

}  // extern "C"
