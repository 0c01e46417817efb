// Draws from client arrays by the calls that a program could make itself: the last resort of all roads, and the only
// one that knows every kind of array. Elements outside a buffer object are left out.
#pragma once

#include "client/core/forward.h"

// What makes a vertex of an element: fixed functions want a position, programs may have other uses for attribute 0, or
// none. All their vertices then have its current value.
enum class VertexSource { none, position, program };
VertexSource vertexSource(const ContextRecord* ctx);

void replayArrays(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);
// Indices that the processor can read.
void replayElements(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices);

// The application has the buffer of an array that is on mapped, and may write to it.
bool readsMappedBuffer(const ContextRecord* ctx);
// Brings what the enabled arrays read into the processor's reach, until __glUnmapVertexBufferObjects. For a buffer that
// the chip still waits to use that submits the commands: an open primitive moves on to others first.
void mapArrays(ContextRecord* ctx);
