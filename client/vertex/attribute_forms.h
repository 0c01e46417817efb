// Defines all type variants of a vertex attribute function. The last argument is a type that handles them in a static
// call(v), or call(which, v) if the first argument is a texture unit, stream or attribute. `prefix` is __glim_ or
// __gllc_, `tail` is what follows the type letter.
//
//   TYPES_SIFD(__glim_, FORM_2, TexCoord2, , SetTexCoord<2>)    // glTexCoord2s, glTexCoord2sv, glTexCoord2i, ...
#pragma once

#include "client/core/gl_zox.h"

#define FORM_1(prefix, name, letter, type, tail, ...)                \
  void prefix##name##letter##tail(type x) { __VA_ARGS__::call(&x); } \
  void prefix##name##letter##v##tail(const type* v) { __VA_ARGS__::call(v); }
#define FORM_2(prefix, name, letter, type, tail, ...) \
  void prefix##name##letter##tail(type x, type y) {   \
    const type v[] = {x, y};                          \
    __VA_ARGS__::call(v);                             \
  }                                                   \
  void prefix##name##letter##v##tail(const type* v) { __VA_ARGS__::call(v); }
#define FORM_3(prefix, name, letter, type, tail, ...)       \
  void prefix##name##letter##tail(type x, type y, type z) { \
    const type v[] = {x, y, z};                             \
    __VA_ARGS__::call(v);                                   \
  }                                                         \
  void prefix##name##letter##v##tail(const type* v) { __VA_ARGS__::call(v); }
#define FORM_4(prefix, name, letter, type, tail, ...)               \
  void prefix##name##letter##tail(type x, type y, type z, type w) { \
    const type v[] = {x, y, z, w};                                  \
    __VA_ARGS__::call(v);                                           \
  }                                                                 \
  void prefix##name##letter##v##tail(const type* v) { __VA_ARGS__::call(v); }
#define INDEXED_FORM_1(prefix, name, letter, type, tail, ...)                             \
  void prefix##name##letter##tail(GLuint which, type x) { __VA_ARGS__::call(which, &x); } \
  INDEXED_FORM_V(prefix, name, letter, type, tail, __VA_ARGS__)
#define INDEXED_FORM_2(prefix, name, letter, type, tail, ...)     \
  void prefix##name##letter##tail(GLuint which, type x, type y) { \
    const type v[] = {x, y};                                      \
    __VA_ARGS__::call(which, v);                                  \
  }                                                               \
  INDEXED_FORM_V(prefix, name, letter, type, tail, __VA_ARGS__)
#define INDEXED_FORM_3(prefix, name, letter, type, tail, ...)             \
  void prefix##name##letter##tail(GLuint which, type x, type y, type z) { \
    const type v[] = {x, y, z};                                           \
    __VA_ARGS__::call(which, v);                                          \
  }                                                                       \
  INDEXED_FORM_V(prefix, name, letter, type, tail, __VA_ARGS__)
#define INDEXED_FORM_4(prefix, name, letter, type, tail, ...)                     \
  void prefix##name##letter##tail(GLuint which, type x, type y, type z, type w) { \
    const type v[] = {x, y, z, w};                                                \
    __VA_ARGS__::call(which, v);                                                  \
  }                                                                               \
  INDEXED_FORM_V(prefix, name, letter, type, tail, __VA_ARGS__)
#define INDEXED_FORM_V(prefix, name, letter, type, tail, ...) \
  void prefix##name##letter##v##tail(GLuint which, const type* v) { __VA_ARGS__::call(which, v); }

#define TYPES_FD(prefix, form, name, tail, ...) \
  form(prefix, name, f, GLfloat, tail, __VA_ARGS__) form(prefix, name, d, GLdouble, tail, __VA_ARGS__)
#define TYPES_SFD(prefix, form, name, tail, ...) \
  form(prefix, name, s, GLshort, tail, __VA_ARGS__) TYPES_FD(prefix, form, name, tail, __VA_ARGS__)
#define TYPES_SIFD(prefix, form, name, tail, ...) \
  form(prefix, name, i, GLint, tail, __VA_ARGS__) TYPES_SFD(prefix, form, name, tail, __VA_ARGS__)
#define TYPES_BSIFD(prefix, form, name, tail, ...) \
  form(prefix, name, b, GLbyte, tail, __VA_ARGS__) TYPES_SIFD(prefix, form, name, tail, __VA_ARGS__)
#define TYPES_UNSIGNED(prefix, form, name, tail, ...)                                                    \
  form(prefix, name, ub, GLubyte, tail, __VA_ARGS__) form(prefix, name, us, GLushort, tail, __VA_ARGS__) \
      form(prefix, name, ui, GLuint, tail, __VA_ARGS__)
#define TYPES_ALL(prefix, form, name, tail, ...)     \
  TYPES_BSIFD(prefix, form, name, tail, __VA_ARGS__) \
  TYPES_UNSIGNED(prefix, form, name, tail, __VA_ARGS__)
#define TYPES_INTEGER_V(prefix, name, tail, ...)             \
  INDEXED_FORM_V(prefix, name, b, GLbyte, tail, __VA_ARGS__) \
  INDEXED_FORM_V(prefix, name, i, GLint, tail, __VA_ARGS__)  \
  TYPES_UNSIGNED(prefix, INDEXED_FORM_V, name, tail, __VA_ARGS__)
