// Draws from client arrays by replaying each element as immediate-mode calls. This is the fallback of all other paths,
// as it supports every kind of array. Elements outside of their buffer object are skipped.
#pragma once

#include "client/core/forward.h"

// What completes a vertex. Fixed function needs a position array. With vertex programs attribute 0 can be used
// otherwise, or not at all: then all vertices have its current value.
enum class VertexSource { none, position, program };
VertexSource vertexSource(const ContextRecord* ctx);

void replayArrays(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);
// `indices` must be readable by the CPU.
void replayElements(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices);

// Has the application mapped a buffer that an enabled array reads? Then it may be writing to it.
bool readsMappedBuffer(const ContextRecord* ctx);
// Maps the buffers of the enabled arrays for the CPU, until __glUnmapVertexBufferObjects. If the chip still needs one
// of them, this submits the command buffer, and an open primitive is split first.
void mapArrays(ContextRecord* ctx);
