// Dispatch tables, which every context copies.
#include "client/context/dispatch/dispatch_table.h"
#include "client/core/nop.h"
#include "client/dispatch/gl_routines.h"

namespace {

// The order of gl_entries.def is the order of the table.
#define GL_ENTRY(slot, name, ...) static_assert(offsetof(DispatchTable, name) == slot * sizeof(void*));
#include "client/core/gl_entries.def"
#undef GL_ENTRY
static_assert(offsetof(DispatchTable, beginNonTIMMO) == (1 + glEntryCount) * sizeof(void*));

}  // namespace

extern "C" {

constinit const DispatchTable __glImmedState = {glFixedEntryCount,
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, ...) GL_IMMEDIATE(imm, name),
#include "client/core/gl_entries.def"
#undef GL_ENTRY
                                                __glim_VertexCacheBegin};

constinit const DispatchTable __glListCompState = {glFixedEntryCount,
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, ...) GL_LISTED(list, imm, name),
#include "client/core/gl_entries.def"
#undef GL_ENTRY
                                                   __glim_VertexCacheBegin};

constinit const DispatchTable __glNopDispatchState = {glFixedEntryCount,
#define GL_ENTRY(slot, name, ...) nop,
#include "client/core/gl_entries.def"
#undef GL_ENTRY
                                                      nop};

}  // extern "C"
