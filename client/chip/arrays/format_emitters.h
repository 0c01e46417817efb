// Sends vertices from common array formats inline, as register writes. Each format has specialised code.
#pragma once

#include "client/core/forward.h"

// What the number of a format consists of.
constexpr std::uint32_t ELEMENT_DOUBLES = 1;  // positions
constexpr std::uint32_t ELEMENT_COLOR_4UB = 2, ELEMENT_COLOR_3F = 4, ELEMENT_COLOR_4F = 6, ELEMENT_COLORS = 6;
constexpr std::uint32_t ELEMENT_NORMAL = 8;
constexpr std::uint32_t ELEMENT_TEX_COORD = 16;  // of the first texture unit

// PACKED: draws use larger packets than one for each attribute.
#define VERTEX_FORMATS(FORMAT)       \
  FORMAT(0, V3F, PACKED)             \
  FORMAT(1, V3D, SINGLE)             \
  FORMAT(2, V3FC4UB, SINGLE)         \
  FORMAT(3, V3DC4UB, SINGLE)         \
  FORMAT(4, V3FC3F, SINGLE)          \
  FORMAT(5, V3DC3F, SINGLE)          \
  FORMAT(6, V3FC4F, SINGLE)          \
  FORMAT(7, V3DC4F, SINGLE)          \
  FORMAT(8, V3FN3F, PACKED)          \
  FORMAT(9, V3DN3F, SINGLE)          \
  FORMAT(10, V3FN3FC4UB, SINGLE)     \
  FORMAT(11, V3DN3FC4UB, SINGLE)     \
  FORMAT(12, V3FN3FC3F, SINGLE)      \
  FORMAT(13, V3DN3FC3F, SINGLE)      \
  FORMAT(14, V3FN3FC4F, SINGLE)      \
  FORMAT(15, V3DN3FC4F, SINGLE)      \
  FORMAT(16, V3FT02F, SINGLE)        \
  FORMAT(17, V3DT02F, SINGLE)        \
  FORMAT(18, V3FC4UBT02F, SINGLE)    \
  FORMAT(19, V3DC4UBT02F, SINGLE)    \
  FORMAT(20, V3FC3FT02F, SINGLE)     \
  FORMAT(21, V3DC3FT02F, SINGLE)     \
  FORMAT(22, V3FC4FT02F, SINGLE)     \
  FORMAT(23, V3DC4FT02F, SINGLE)     \
  FORMAT(24, V3FN3FT02F, SINGLE)     \
  FORMAT(25, V3DN3FT02F, SINGLE)     \
  FORMAT(26, V3FN3FC4UBT02F, SINGLE) \
  FORMAT(27, V3DN3FC4UBT02F, SINGLE) \
  FORMAT(28, V3FN3FC3FT02F, SINGLE)  \
  FORMAT(29, V3DN3FC3FT02F, SINGLE)  \
  FORMAT(30, V3FN3FC4FT02F, SINGLE)  \
  FORMAT(31, V3DN3FC4FT02F, SINGLE)

using DrawArraysEmitter = void (*)(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);
using MultiDrawArraysEmitter = void (*)(ContextRecord* ctx, GLenum mode, const GLint* firsts, const GLsizei* counts,
                                        GLsizei draws);
using DrawElementsEmitter = void (*)(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices);
using MultiDrawElementsEmitter = void (*)(ContextRecord* ctx, GLenum mode, const GLsizei* counts, GLenum type,
                                          const void* const* indices, GLsizei draws);
using ArrayElementEmitter = void (*)(GLint i);

// Selects the entry of glArrayElement for the enabled arrays.
void installArrayElement(ContextRecord* ctx);

extern "C" {
// Indexed by the format's number. The draws expect complete primitives and check nothing.
extern const DrawArraysEmitter TavikDrawArrayTable[32];
extern const MultiDrawArraysEmitter TavikMultiDrawArrayTable[32];
extern const DrawElementsEmitter TavikDrawElementsTable[32];
extern const MultiDrawElementsEmitter TavikMultiDrawElementsTable[32];
extern const ArrayElementEmitter TavikArrayElementTable[33], TavikArrayElementTable_vcount[33];

#define FORMAT(number, name, kind)                                                                                     \
  void __TavikTCLDrawArrays##name(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);                        \
  void __TavikTCLMultiDrawArrays##name(ContextRecord* ctx, GLenum mode, const GLint* firsts, const GLsizei* counts,    \
                                       GLsizei draws);                                                                 \
  void __TavikTCLDrawElements##name(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices); \
  void __TavikTCLMultiDrawElements##name(ContextRecord* ctx, GLenum mode, const GLsizei* counts, GLenum type,          \
                                         const void* const* indices, GLsizei draws);                                   \
  void __glim_TavikTCLArrayElement##name(GLint i);                                                                     \
  void __glim_TavikTCLArrayElement##name##_vcount(GLint i);
VERTEX_FORMATS(FORMAT)
#undef FORMAT

// Splits a draw that fits into no command buffer, and draws each part with the emitter. It takes `header` dwords, and
// `perVertex` for each vertex.
void __glTavikBreakDrawArrays(ContextRecord* ctx, DrawArraysEmitter emitter, std::uint32_t header,
                              std::uint32_t perVertex, GLenum mode, GLint first, GLsizei count);
void __glTavikBreakDrawElements(ContextRecord* ctx, DrawElementsEmitter emitter, std::uint32_t header,
                                std::uint32_t perVertex, GLenum mode, GLsizei count, GLenum type, const void* indices);
}
