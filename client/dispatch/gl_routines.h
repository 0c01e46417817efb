// The routine behind every GL function, declared from the one list: __glim_<Name> runs a command, __gllc_<Name> records
// it into a display list. Every file that defines one includes this header, so that a definition with other types than
// its table slot does not compile (all names are extern "C": the linker would not notice).
#pragma once

#include "client/core/gl_zox.h"

// These five have no __glim_ routine of their name: the vertex cache buffers the vertices.
#define GL_VC_Begin __glim_VertexCacheBegin
#define GL_VC_End __glim_VertexCacheEnd
#define GL_VC_Vertex2fv __glim_VertexCache2fv_c
#define GL_VC_Vertex3fv __glim_VertexCache3fv_c
#define GL_VC_Vertex4fv __glim_VertexCache4fv_c

// The immediate routine of a row: GL_IMMEDIATE(imm, name).
#define GL_IMMEDIATE_GEN(name) __glim_##name
#define GL_IMMEDIATE_VC(name) GL_VC_##name
#define GL_IMMEDIATE_REFUSE(name) __glim_##name
#define GL_IMMEDIATE_FORWARD(name) __glim_##name
#define GL_IMMEDIATE(imm, name) GL_IMMEDIATE_##imm(name)

// The routine for a call while a display list is compiled: GL_LISTED(list, imm, name).
#define GL_LISTED_LC(imm, name) __gllc_##name
#define GL_LISTED_IMM(imm, name) GL_IMMEDIATE(imm, name)
#define GL_LISTED(list, imm, name) GL_LISTED_##list(imm, name)

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, ...) \
  result GL_IMMEDIATE(imm, name) parameters;                                \
  result GL_LISTED(list, imm, name) parameters;
#include "client/core/gl_entries.def"
#undef GL_ENTRY
decltype(__glim_Clear) __glim_ClearFastPathDoom3;  // for the application fast path (chip/arrays/fast_path.h)
}
