// Runs lists. The context must be a reader of its name space.
#pragma once

#include "client/core/forward.h"

// A second word tells the LIST_Begin of a draw from arrays. Within another primitive all of the draw is refused, of
// single calls only the glBegin.
constexpr std::uint32_t drawBeginBytes = 8;

extern "C" {
void __glExecuteList(ContextRecord* ctx, GLuint name);
void __glExecuteLists(ContextRecord* ctx, GLsizei count, GLenum type, const void* names);

// What the opcodes with a routine of their own do; the payload's size comes with it.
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
