// What all calls have in common that say where an array lies.
#pragma once

#include "client/context/vertex/arrays.h"

void markArrays(ContextRecord* ctx);
// Into the buffer that is bound, or else into client memory.
void pointArray(ContextRecord* ctx, int index, const void* pointer);
// The caller holds the lock of the shared buffers.
void pointIntoBuffer(ContextRecord* ctx, VertexArrayDescriptor& array, ObjectBuffer* buffer, std::uintptr_t offset);
// The name of the buffer object that an array reads, or its place there; 0 in client memory.
GLuint objectValue(const VertexArrayDescriptor& array, GLenum pname);
