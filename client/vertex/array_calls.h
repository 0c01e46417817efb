// Tables of functions that take an element of a client array, by the array's type and size.
#pragma once

#include "client/context/vertex/array_formats.h"

namespace array_calls {

template <class Component>
constexpr GLenum componentType = GL_DOUBLE;
template <>
inline constexpr GLenum componentType<GLbyte> = GL_BYTE;
template <>
inline constexpr GLenum componentType<GLubyte> = GL_UNSIGNED_BYTE;
template <>
inline constexpr GLenum componentType<GLshort> = GL_SHORT;
template <>
inline constexpr GLenum componentType<GLushort> = GL_UNSIGNED_SHORT;
template <>
inline constexpr GLenum componentType<GLint> = GL_INT;
template <>
inline constexpr GLenum componentType<GLuint> = GL_UNSIGNED_INT;
template <>
inline constexpr GLenum componentType<GLfloat> = GL_FLOAT;

// Adapts a GL function to ArrayCallProc, with the argument types of its own prototype.
template <auto function>
struct Call;
template <class Component, void (*function)(const Component*)>
struct Call<function> {
  static constexpr GLenum type = componentType<Component>;
  static void run(GLuint, const void* element) { function(static_cast<const Component*>(element)); }
};
template <class Which, class Component, void (*function)(Which, const Component*)>
struct Call<function> {
  static constexpr GLenum type = componentType<Component>;
  static void run(GLuint which, const void* element) {
    function(static_cast<Which>(which), static_cast<const Component*>(element));
  }
};

template <int size, auto... functions>
struct Sized {
  static constexpr void enter(ArrayCallTable& table) {
    ((table[arrayFormat(Call<functions>::type, size)] = Call<functions>::run), ...);
  }
};
// For functions that take the size as an argument.
template <auto... functions>
struct AnySize {
  static constexpr void enter(ArrayCallTable& table) {
    for (int size = 1; size <= 4; ++size)
      ((table[arrayFormat(Call<functions>::type, size)] = Call<functions>::run), ...);
  }
};
template <class... Entries>
constexpr ArrayCallTable callTable() {
  ArrayCallTable table = {};
  (Entries::enter(table), ...);
  return table;
}

}  // namespace array_calls
