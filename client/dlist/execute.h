// Executes lists. The context must hold the reader lock of its name space.
#pragma once

#include "client/core/forward.h"

// Payload size of a LIST_Begin that starts an array draw; a plain glBegin has one dword less. Inside another primitive
// the whole array draw is skipped, but only the glBegin of single calls.
constexpr std::uint32_t drawBeginBytes = 8;

extern "C" {
void __glExecuteList(ContextRecord* ctx, GLuint name);
void __glExecuteLists(ContextRecord* ctx, GLsizei count, GLenum type, const void* names);

// Handlers of the opcodes that have their own. `bytes`: payload size.
#define LIST_COMMAND(number, name)
#define LIST_HANDLER(number, name, routine) \
  void routine(ContextRecord* ctx, const std::uint8_t* payload, std::uint32_t bytes);
#define LIST_JUMP(number, name, routine) \
  const std::uint8_t* routine(ContextRecord* ctx, const std::uint8_t* payload, std::uint32_t bytes);
#include "client/context/dlist/opcodes.def"
#undef LIST_JUMP
#undef LIST_COMMAND
#undef LIST_HANDLER
}
