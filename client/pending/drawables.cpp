// Stand in for drawables: a window has a place and a size, and nothing that is drawn to it can be seen.
#include <cstdlib>

#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/entry/locks.h"
#include "client/entry/screen.h"
#include "client/pending/pending.h"

namespace {

GLDrawable* lockDrawable(GLDrawable* drawable, ContextRecord* ctx) {
  DRIContextNode* node = ctx->imports.node;
  drawable->lockOwner = node->util->hardwareContext;
  tnxX11HWLock(drawable->screen, drawable->lockOwner, drawable->self);
  tnxX11TakeInDrawableChange(node);
  return drawable;
}

void getRectangle(GLDrawable* drawable, int* x, int* y, int* width, int* height) {
  const DrawablePrivate& window = *drawable->self;
  *x = window.x, *y = window.y, *width = window.width, *height = window.height;
}

}  // namespace

extern "C" {

PENDING DrawablePrivate* tnxX11CreateDrawablePrivate(_XDisplay* display, DRIUtilScreen* util, DRIUtilDrawable* drawable,
                                                     const DRIModes* modes) {
  auto* window = new DrawablePrivate{};
  window->display = display;
  window->util = drawable;
  window->screen = util->driverPrivate();
  window->drawableLock = &util->sarea->drawableLock;
  tnxX11FormatGLModes(&window->modes, modes);
  window->swap = [](DrawablePrivate*, ContextRecord*) {};
  GLDrawable& gl = window->gl;
  gl.modes = &window->modes;
  gl.self = window;
  gl.screen = window->screen;
  gl.bufferMask = ~0u;
  gl.frontIsWindow = true;
  gl.getRectangle = getRectangle;
  gl.lock = lockDrawable;
  gl.unlock = [](GLDrawable* d) { tnxX11HWUnlock(d->screen, d->lockOwner); };
  gl.getQSConnection = tnxX11DrawableGetQSConnection;
  DrawableFace& face = window->faces[0];
  gl.front = gl.displayFront = &face.front;
  gl.back = &face.back;
  gl.depth = &face.depth;
  gl.stencil = &face.stencil;
  gl.aux = face.aux;
  gl.frontRight = &window->frontRight;
  gl.backRight = &window->backRight;
  gl.resolve = &window->resolve;
  return window;
}

PENDING void tnxX11DestroyDrawablePrivate(DrawablePrivate* drawable) {
  std::free(drawable->clips);
  delete drawable;
}

PENDING void tnxX11UpdateDrawable(DrawablePrivate* drawable) {
  GLDrawable& gl = drawable->gl;
  if (gl.width != drawable->width || gl.height != drawable->height || gl.x != drawable->x || gl.y != drawable->y)
    for (DRIContextNode* node = drawable->contexts; node; node = node->nextOfDrawable) node->drawableChanged = true;
  gl.x = drawable->x, gl.y = drawable->y, gl.width = drawable->width, gl.height = drawable->height;
}
PENDING int tnxX11AllocateAuxBuffer(GLDrawable*, ContextRecord*, int) { return 0; }
PENDING int tnxX11VerifyDrawable(GLDrawable*, ContextRecord*) { return 1; }

PENDING int __glDrawingToFront(ContextRecord*) { return 0; }
PENDING void tnxx11ZOXFlushToPrimary(ContextRecord*, GLDrawable*) {}
PENDING void tnxX11ResolveFSAAColorBuffer(ContextRecord*, GLDrawable*, DrawBuf*, DrawBuf*, const SurfaceRectangle*, int,
                                          int) {}
PENDING std::uint32_t tnxX11DrawableBufToBltSurface(GLDrawable*, DrawBuf*, BltSurface*, std::uint32_t) { return 0; }
PENDING int tnxX11RestrictCopyRegionToDrawable(SurfaceRectangle*, SurfaceRectangle*, const DrawBuf*, const DrawBuf*) {
  return 0;
}
}
