// glRect: draws a quad with immediate-mode calls.
#include "client/context/state/setter.h"
#include "client/context/vertex/evaluator.h"
#include "client/dispatch/gl_routines.h"

extern "C" {

void __glRect(ContextRecord* ctx, float x1, float y1, float x2, float y2) {
  const DispatchTable& gl = ctx->dispatch.immediateDispatch;
  (gl.beginNonTIMMO ? gl.beginNonTIMMO : gl.Begin)(GL_QUADS);
  gl.Vertex2f(x1, y1);
  gl.Vertex2f(x2, y1);
  gl.Vertex2f(x2, y2);
  gl.Vertex2f(x1, y2);
  gl.End();
}

#define RECT(letter, type)                                                                         \
  void __glim_Rect##letter(type x1, type y1, type x2, type y2) {                                   \
    if (ContextRecord* ctx = contextOutsideBegin())                                                \
      ctx->procs.rect(ctx, static_cast<float>(x1), static_cast<float>(y1), static_cast<float>(x2), \
                      static_cast<float>(y2));                                                     \
  }                                                                                                \
  void __glim_Rect##letter##v(const type* a, const type* b) { __glim_Rect##letter(a[0], a[1], b[0], b[1]); }
RECT(s, GLshort)
RECT(i, GLint)
RECT(f, GLfloat)
RECT(d, GLdouble)

}  // extern "C"
