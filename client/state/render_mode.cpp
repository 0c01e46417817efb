// glRenderMode, glFinish, glFlush.
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

namespace {

GLint countOfMode(const ContextRecord* ctx) {
  const FeedbackState& feedback = ctx->vertex.feedback;
  const SelectionState& selection = ctx->vertex.selection;
  switch (ctx->misc.renderMode) {
    case GL_FEEDBACK:
      return feedback.overflow ? -1 : GLint(feedback.writePointer - feedback.buffer);
    case GL_SELECT:
      return selection.overflow ? -1 : selection.hitCount;
    default:
      return 0;
  }
}

}  // namespace

extern "C" {

GLint __glim_RenderMode(GLenum mode) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return 0;
  FeedbackState& feedback = ctx->vertex.feedback;
  SelectionState& selection = ctx->vertex.selection;
  if (mode != GL_RENDER && mode != GL_FEEDBACK && mode != GL_SELECT) {
    __glSetError(GL_INVALID_ENUM);
    return 0;
  }
  // Checked before anything changes: a mode without a buffer would discard all later drawing.
  if ((mode == GL_FEEDBACK && !feedback.buffer) || (mode == GL_SELECT && !selection.buffer)) {
    __glSetError(GL_INVALID_OPERATION);
    return 0;
  }
  const GLint count = countOfMode(ctx);
  ctx->misc.renderMode = mode;
  markDirty(ctx, DIRTY_PROCS);
  if (mode == GL_FEEDBACK) {
    feedback.writePointer = feedback.buffer;
    feedback.overflow = false;
  } else if (mode == GL_SELECT) {
    selection.writePointer = selection.buffer;
    selection.nameStackTop = selection.nameStack;
    selection.overflow = selection.hitOpen = false;
    selection.hitCount = 0;
    selection.currentHit = nullptr;
  }
  return count;
}

void __glim_Finish() {
  if (ContextRecord* ctx = contextOutsideBegin()) ctx->procs.finish(ctx);
}

void __glim_Flush() {
  if (ContextRecord* ctx = contextOutsideBegin()) ctx->procs.flush(ctx);
}

}  // extern "C"
