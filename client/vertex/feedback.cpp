// GL_FEEDBACK: writes primitives to the application's buffer instead of drawing them, until the buffer is full.
#include <algorithm>

#include "client/context/state/color_indexes.h"
#include "client/context/state/setter.h"
#include "client/context/swrast/raster_procs.h"
#include "client/dispatch/gl_routines.h"
#include "client/vertex/triangle_faces.h"
#include "client/vertex/vertex_pipeline.h"

extern "C" {

void __glFeedbackTag(ContextRecord* ctx, float value) {
  FeedbackState& feedback = ctx->vertex.feedback;
  if (feedback.overflow) return;
  if (feedback.writePointer < feedback.buffer + feedback.size)
    *feedback.writePointer++ = value;
  else
    feedback.overflow = true;
}

void __glFeedbackVertex(ContextRecord* ctx, SoftwareVertex* vertex) {
  const GLenum type = ctx->vertex.feedback.type;
  const auto write = [ctx](const float* values, int count) {
    for (int i = 0; i < count; ++i) __glFeedbackTag(ctx, values[i]);
  };
  __glFeedbackTag(ctx, __glReturnWindowX(ctx, vertex->window[0]));
  __glFeedbackTag(ctx, __glReturnWindowY(ctx, vertex->window[1]));
  if (type == GL_2D) return;
  __glFeedbackTag(ctx, vertex->window[2]);
  if (type == GL_4D_COLOR_TEXTURE) __glFeedbackTag(ctx, vertex->clip[3]);
  if (type == GL_3D) return;
  if (drawsIndexes(ctx))
    __glFeedbackTag(ctx, indexOf(ctx, vertex->color));
  else
    write(vertex->color, 4);
  if (type == GL_3D_COLOR) return;
  write(vertex->texture[0], 4);
}

}  // extern "C"

namespace {

void answer(ContextRecord* ctx, GLenum token, std::initializer_list<SoftwareVertex*> vertices) {
  __glFeedbackTag(ctx, static_cast<float>(token));
  for (SoftwareVertex* vertex : vertices) __glFeedbackVertex(ctx, vertex);
}

void answerLine(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b) {
  std::uint8_t& started = ctx->soft.line.stippleStarted;
  answer(ctx, started ? GL_LINE_TOKEN : GL_LINE_RESET_TOKEN, {a, b});
  started = 1;
}

}  // namespace

extern "C" {

void __glFeedbackPoint(ContextRecord* ctx, SoftwareVertex* vertex) { answer(ctx, GL_POINT_TOKEN, {vertex}); }

void __glFeedbackLine(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b) {
  float* const color = a->color;
  if (ctx->attribs.lighting.shadeModel == GL_FLAT) a->color = b->color;
  answerLine(ctx, a, b);
  a->color = color;
}

void __glFeedbackTriangle(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c, std::uint8_t) {
  const TriangleFace face(ctx, a, b, c);
  if (face.culled()) return;
  const FaceColors colors(ctx, face, a, b, c);
  SoftwareVertex* const vertices[] = {a, b, c};
  const auto startsEdge = [](const SoftwareVertex* vertex) { return vertex->flags & VERTEX_EDGE; };
  switch (face.mode()) {
    case FACE_POINTS:
      for (SoftwareVertex* vertex : vertices)
        if (showsCorner(vertex)) answer(ctx, GL_POINT_TOKEN, {vertex});
      break;
    case FACE_LINES:
      for (int i = 0; i < 3; ++i)
        if (startsEdge(vertices[i])) answerLine(ctx, vertices[i], vertices[(i + 1) % 3]);
      break;
    default:
      __glFeedbackTag(ctx, GL_POLYGON_TOKEN);
      __glFeedbackTag(ctx, 3);
      for (SoftwareVertex* vertex : vertices) __glFeedbackVertex(ctx, vertex);
  }
}

// `vertex` is the raster position, whose coordinates have been computed.
void __glFeedbackBitmap(ContextRecord* ctx, SoftwareVertex* vertex) {
  __glFeedbackTag(ctx, GL_BITMAP_TOKEN);
  __glFeedbackVertex(ctx, vertex);
}
void __glFeedbackDrawPixels(ContextRecord* ctx, SoftwareVertex* vertex) {
  __glFeedbackTag(ctx, GL_DRAW_PIXEL_TOKEN);
  __glFeedbackVertex(ctx, vertex);
}
void __glFeedbackCopyPixels(ContextRecord* ctx, SoftwareVertex* vertex) {
  __glFeedbackTag(ctx, GL_COPY_PIXEL_TOKEN);
  __glFeedbackVertex(ctx, vertex);
}

void __glim_FeedbackBuffer(GLsizei size, GLenum type, GLfloat* buffer) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (type < GL_2D || type > GL_4D_COLOR_TEXTURE) return __glSetError(GL_INVALID_ENUM);
  if (size < 0) return __glSetError(GL_INVALID_VALUE);
  if (ctx->misc.renderMode == GL_FEEDBACK) return __glSetError(GL_INVALID_OPERATION);
  ctx->vertex.feedback = {.overflow = false, .buffer = buffer, .writePointer = buffer, .size = size, .type = type};
}

void __glim_PassThrough(GLfloat token) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx || ctx->misc.renderMode != GL_FEEDBACK) return;
  __glFeedbackTag(ctx, GL_PASS_THROUGH_TOKEN);
  __glFeedbackTag(ctx, token);
}

}  // extern "C"
