// What the driver exports for programs, for its own calls: gl<Name> goes through the table in effect, glim<Name>
// straight to the immediate table of the current context. __tnx_ names the same functions again, for code that binds
// them beside a GL library's.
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
