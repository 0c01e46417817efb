#include "client/context/pixel/read_source.h"

#include "client/context/entry/locks.h"

void gatherFromSecondGpu(ContextRecord* ctx, GLenum format, int x, int y, int width, int height) {
  GLDrawable* drawable = readWindow(ctx).drawable;
  if (!drawable || !drawable->chip.twoGpu.isDivided()) return;
  __glZOXSubmitBM(ctx);
  const HardwareLockGuard lock(ctx);
  const DrawableHookTable& hooks = drawable->chip.hooks;
  const int top = drawable->firstRow(y, height);
  const SurfaceRectangle rectangle{x, top, x + width, top + height};
  if (format == GL_STENCIL_INDEX || format == GL_DEPTH_COMPONENT) {
    if (hooks.copySlaveDepthToMaster) hooks.copySlaveDepthToMaster(drawable, drawable->depth, &rectangle);
  } else if (hooks.copySlaveColorToMaster) {
    hooks.copySlaveColorToMaster(drawable);
  }
}
