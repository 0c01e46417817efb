// What all calls have in common that say where an array lies.
#pragma once

#include "client/context/vertex/arrays.h"

void markArrays(ContextRecord* ctx);
// Into the buffer that is bound, or else into client memory.
void pointArray(ContextRecord* ctx, int index, const void* pointer);
// The caller holds the lock of the shared buffers.
void pointIntoBuffer(ContextRecord* ctx, VertexArrayDescriptor& array, ObjectBuffer* buffer, std::uintptr_t offset);
// For one application's calls: the format is the old one, and again a buffer object is bound. False: one of it is not so.
bool pointAgain(int index, int size, GLenum type, GLsizei stride, const void* pointer);
// The name of the buffer object that an array reads, or its place there; 0 in client memory.
GLuint objectValue(const VertexArrayDescriptor& array, GLenum pname);

extern "C" {
void __glim_VertexPointerFastPathDoom3(GLint size, GLenum type, GLsizei stride, const void* pointer);
void __glim_NormalPointerFastPathDoom3(GLenum type, GLsizei stride, const void* pointer);
void __glim_ColorPointerFastPathDoom3(GLint size, GLenum type, GLsizei stride, const void* pointer);
void __glim_VertexAttribPointerARBFastPathDoom3(GLuint index, GLint size, GLenum type, GLboolean normalised,
                                                GLsizei stride, const void* pointer);
}
