// Each only calls the dispatch table of the calling thread's context.
#include "client/dispatch/entry_points.h"

#include "client/context/context.h"
#include "client/context/current_context.h"

// clang-format off
#define GL_EXPORT_GLIM(result, name, parameters, arguments)                                                     \
  result glim##name parameters { return currentContext()->dispatch.immediateDispatch.name arguments; }          \
  result __tnx_glim##name parameters __attribute__((alias("glim" #name)));
#define GL_EXPORT_NONE(result, name, parameters, arguments)

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct, ...)                          \
  result gl##name parameters { return currentContext()->dispatch.currentDispatch->name arguments; }             \
  result __tnx_gl##name parameters __attribute__((alias("gl" #name)));                                          \
  GL_EXPORT_##direct(result, name, parameters, arguments)
#include "client/core/gl_entries.def"
#undef GL_ENTRY
}
