// What a list is made of: blocks full of records, each a header word and the command's arguments. The header has the
// opcode below and the number of bytes that follow above; opcodes that may need more have that number in a second word
// (isLongRecord), and the top bit set in the first.
#pragma once

#include "client/core/forward.h"

enum ListOpcode : std::uint32_t {
#define LIST_COMMAND(number, name) LIST_##name = number,
#define LIST_HANDLER(number, name, routine) LIST_##name = number,
#define LIST_JUMP(number, name, routine) LIST_##name = number,
#include "client/context/dlist/opcodes.def"
#undef LIST_JUMP
#undef LIST_COMMAND
#undef LIST_HANDLER
  LIST_OPCODES = 257,
};

constexpr bool isLongRecord(std::uint32_t opcode) {
  switch (opcode) {
    case LIST_CallLists:
    case LIST_Bitmap:
    case LIST_TexImage1D:
    case LIST_TexImage2D:
    case LIST_Map1f:
    case LIST_Map2f:
    case LIST_DrawPixels:
    case LIST_Frustum:
    case LIST_Ortho:
    case LIST_PrioritizeTextures:
    case LIST_TexSubImage1D:
    case LIST_TexSubImage2D:
    case LIST_ColorTable:
    case LIST_ColorSubTable:
    case LIST_ConvolutionFilter1D:
    case LIST_ConvolutionFilter2D:
    case LIST_SeparableFilter2D:
    case LIST_TexImage3D:
    case LIST_TexSubImage3D:
    case LIST_ProgramStringARB:
      return true;
    default:
      return (opcode >= LIST_CompressedTexImage3DARB && opcode <= LIST_CompressedTexSubImage1DARB) ||
             (opcode >= LIST_FastDrawArrays && opcode <= LIST_IndirectMultiDrawElementsBoundingTree);
  }
}

struct DisplayListBlock {
  DisplayListBlock* next;
  std::uint32_t used, capacity;  // bytes of records

  std::uint8_t* records() { return reinterpret_cast<std::uint8_t*>(this + 1); }
};

constexpr std::uint32_t listBlockBytes = 16368;
// Whenever a command comes, this much is free, so that only long records have to ask for room.
constexpr std::uint32_t listHeadroom = 84;

extern "C" {
// A block with room for `bytes` follows, or the list ends here as with glEndList.
void __glMakeSpaceInList(ContextRecord* ctx, std::uint32_t bytes);
// A block of its own, for the optimiser. Null: out of memory.
DisplayListBlock* __glNewItem(ContextRecord* ctx, std::uint32_t bytes);
}
