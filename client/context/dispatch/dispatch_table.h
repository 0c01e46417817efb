// One routine for each GL function, in the order that the GL library knows. Callers name the function
// (table->DrawArrays(...)), never its number.
#pragma once

#include <cstddef>
#include <cstdint>

#include "client/core/gl_zox.h"

constexpr int glEntryCount = 898;       // all GL functions
constexpr int glFixedEntryCount = 578;  // of these the GL library has its own places for the first ones

struct DispatchTable {
  uintptr_t header;  // glFixedEntryCount; the GL library is handed the table from the next word on
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, ...) result(*name) parameters;
#include "client/core/gl_entries.def"
#undef GL_ENTRY
  // From here on for the driver alone.
  void (*beginNonTIMMO)(GLenum mode);
  void (*drawElementsNonTIMMO)(GLenum mode, GLsizei count, GLenum type, const void* indices);
  void (*drawArraysNonTIMMO)(GLenum mode, GLint first, GLsizei count);
  uintptr_t pickState;  // 1: the next pick only installs the table; 4: the context has just left the software path
  uintptr_t lightingHookState;  // what the chip's lighting hook was told last
};

extern "C" {
extern const DispatchTable __glImmedState;         // what a new context's immediate table is copied from
extern const DispatchTable __glListCompState;      // the same for compiling a display list
extern const DispatchTable __glNopDispatchState;   // every call returns 0 and does nothing
extern const DispatchTable __glInsertStateTIMMO;   // the same for recording a frame's geometry
extern const DispatchTable __glCompareStateTIMMO;  // the same for replaying it
}
