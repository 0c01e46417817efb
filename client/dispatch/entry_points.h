// GL functions that the driver exports: gl<Name> calls the current dispatch table, glim<Name> the immediate table of
// the current context. __tnx_... are other names of the same functions, for code that also links to a GL library.
#pragma once

#include "client/core/gl_zox.h"

#define GL_DECLARE_GLIM(result, name, parameters) \
  result glim##name parameters;                   \
  result __tnx_glim##name parameters;
#define GL_DECLARE_NONE(result, name, parameters)

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct, ...) \
  result gl##name parameters;                                                               \
  result __tnx_gl##name parameters;                                                         \
  GL_DECLARE_##direct(result, name, parameters)
#include "client/core/gl_entries.def"
#undef GL_ENTRY
}
