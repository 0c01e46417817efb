// Client arrays drawn by the calls that a program could make itself, for whatever no faster road takes.
#pragma once

#include "client/vertex/arrays.h"

// Elements first to last - 1, each with all arrays that are on.
using RangeEmitter = void (*)(ContextRecord* ctx, int first, int last);
void emitElement(ContextRecord* ctx, int index);  // by the list of enabled arrays
void emitRange(ContextRecord* ctx, int first, int last);
// For the usual arrays, when no buffer is bound: 1 colour, 2 normal, 4 the first coordinates; always the vertex.
extern const RangeEmitter plainRangeEmitters[8];

// The lowest of the indices, and how many vertices lie between it and the highest. False: more than the chip's draws
// can span.
bool scanIndices(const ContextRecord* ctx, GLsizei count, GLenum type, const void* indices, std::uint32_t* first,
                 std::uint32_t* range);
void emitElements(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices);
