#include "client/context/state/errors.h"

#include <csignal>

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/entry/drawable.h"

extern "C" void __glSetError(GLenum error) {
  ContextRecord* ctx = currentContext();
  if (!ctx->misc.error) ctx->misc.error = error;
  if (ctx->procs.errorHook) ctx->procs.errorHook(ctx, error);
  if (ctx->entry.draw && ctx->entry.draw->options.trapOnError) std::raise(SIGTRAP);
}
