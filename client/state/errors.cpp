#include "client/state/errors.h"

#include "client/core/context.h"
#include "client/core/current_context.h"

extern "C" void __glSetError(GLenum error) {
  ContextRecord* ctx = currentContext();
  if (!ctx->misc.error) ctx->misc.error = error;
  if (ctx->procs.errorHook) ctx->procs.errorHook(ctx, error);
}
