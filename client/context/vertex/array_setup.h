// What glVertexPointer and the other calls that say where an array lies have in common.
#pragma once

#include "client/context/vertex/arrays.h"

void markArrays(ContextRecord* ctx);
// Into the buffer that is bound, or else into client memory.
void pointArray(ContextRecord* ctx, int index, const void* pointer);
// The caller holds the lock of the shared buffers.
void pointIntoBuffer(ContextRecord* ctx, VertexArrayDescriptor& array, ObjectBuffer* buffer, std::uintptr_t offset);
// For the pointer calls of the fast path: the array moves to another place in a buffer object. False: its format has
// changed too or no buffer object is bound, and the general call is needed.
bool pointAgain(int index, int size, GLenum type, GLsizei stride, const void* pointer);
// Which arrays of vertex shaders are on, and where they lie, was brought back by glPopClientAttrib. The caller holds
// the lock of the shared buffers.
void takeBackVariantArrays(ContextRecord* ctx);
// The name of the buffer object that an array reads, or its place there; 0 in client memory.
GLuint objectValue(const VertexArrayDescriptor& array, GLenum pname);

extern "C" {
void __glim_VertexPointerFastPathDoom3(GLint size, GLenum type, GLsizei stride, const void* pointer);
void __glim_NormalPointerFastPathDoom3(GLenum type, GLsizei stride, const void* pointer);
void __glim_ColorPointerFastPathDoom3(GLint size, GLenum type, GLsizei stride, const void* pointer);
void __glim_VertexAttribPointerARBFastPathDoom3(GLuint index, GLint size, GLenum type, GLboolean normalised,
                                                GLsizei stride, const void* pointer);
}
