// What the chip's implementation and the generic one of the vendor's draw calls have in common: how they check their
// arguments.
#pragma once

#include <algorithm>

#include "client/context/state/setter.h"

// The current context. Null: nothing is drawn. If an argument is invalid, the GL error has been set.
inline ContextRecord* contextForElements(GLenum mode, GLsizei count, const GLuint* vertexIndices) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || count == 0) return nullptr;
  const GLenum error = count < 0           ? GL_INVALID_VALUE
                       : mode > GL_POLYGON ? GL_INVALID_ENUM
                       : !vertexIndices    ? GL_INVALID_VALUE
                                           : GL_NO_ERROR;
  return error ? __glSetError(error), nullptr : ctx;
}

// glDrawWireTrianglesTNX passes the number of vertices as a pointer.
inline std::int32_t wireVertices(const void* argument) {
  return static_cast<std::int32_t>(reinterpret_cast<std::intptr_t>(argument));
}
inline ContextRecord* contextForWires(GLsizei count, const GLuint* triangles, const void* vertexCount,
                                      const GLfloat* vertices) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || count == 0) return nullptr;
  if (count > 0 && triangles && wireVertices(vertexCount) > 0 && vertices) return ctx;
  return __glSetError(GL_INVALID_VALUE), nullptr;
}

// Each triangle is three indices and a dword with flags: its visible edges, and whether it is skipped.
inline bool isWireDrawn(const GLuint* triangle, const void* vertexCount) {
  constexpr GLuint skipped = 8;
  const auto exists = [=](GLuint vertex) { return vertex < static_cast<GLuint>(wireVertices(vertexCount)); };
  return !(triangle[3] & skipped) && std::all_of(triangle, triangle + 3, exists);
}
