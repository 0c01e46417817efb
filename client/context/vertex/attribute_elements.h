// Elements of generic attribute arrays: the routines that get them, and how they become floats.
#pragma once

#include <array>

#include "client/context/vertex/arrays.h"

// By type, size and whether they are normalised.
constexpr int attributeFormat(GLenum type, int size, bool normalised) {
  return static_cast<int>(type - GL_BYTE) + 11 * (size - 1) + 44 * normalised;
}

extern "C" {
extern const std::array<ArrayCallProc, 88> __vaAttribCallTable;        // the attribute's current value
extern const std::array<ArrayCallProc, 88> __vaAttribVertexCallTable;  // attribute 0 is the vertex
extern const std::array<ArrayFetchProc, 88> __vaAttribCopyTable;
void __glSetCurrentVertexAttrib(GLuint index, GLfloat x, GLfloat y, GLfloat z, GLfloat w);
void __glInitVertexAttrib(ContextRecord* ctx, VertexArrayDescriptor* array, int index);
}
