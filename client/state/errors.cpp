#include "client/state/errors.h"

#include <csignal>

#include "client/core/context.h"
#include "client/core/current_context.h"
#include "client/entry/drawable.h"

extern "C" void __glSetError(GLenum error) {
  ContextRecord* ctx = currentContext();
  if (!ctx->misc.error) ctx->misc.error = error;
  if (ctx->procs.errorHook) ctx->procs.errorHook(ctx, error);
  if (ctx->entry.draw && ctx->entry.draw->options.trapOnError) std::raise(SIGTRAP);
}
