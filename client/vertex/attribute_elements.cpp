#include "client/context/vertex/attribute_elements.h"

#include <cstring>

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/vertex/conversions.h"

namespace {

struct Value {
  float x = 0, y = 0, z = 0, w = 1;
};

template <class Component, int size, class Conversion>
Value valueOf(const void* element) {
  Component c[size];
  std::memcpy(c, element, sizeof c);
  Value value;
  value.x = Conversion::of(c[0]);
  if constexpr (size > 1) value.y = Conversion::of(c[1]);
  if constexpr (size > 2) value.z = Conversion::of(c[2]);
  if constexpr (size > 3) value.w = Conversion::of(c[3]);
  return value;
}

}  // namespace

#define ELEMENTS(ELEMENT)                 \
  ELEMENTS_OF(ELEMENT, , AsNumber, false) \
  ELEMENTS_OF(ELEMENT, N, AsFraction, true)
#define ELEMENTS_OF(ELEMENT, n, conversion, normalised)                      \
  SIZES(ELEMENT, n, conversion, normalised, B, GLbyte, GL_BYTE)              \
  SIZES(ELEMENT, n, conversion, normalised, UB, GLubyte, GL_UNSIGNED_BYTE)   \
  SIZES(ELEMENT, n, conversion, normalised, S, GLshort, GL_SHORT)            \
  SIZES(ELEMENT, n, conversion, normalised, US, GLushort, GL_UNSIGNED_SHORT) \
  SIZES(ELEMENT, n, conversion, normalised, I, GLint, GL_INT)                \
  SIZES(ELEMENT, n, conversion, normalised, UI, GLuint, GL_UNSIGNED_INT)     \
  SIZES(ELEMENT, n, conversion, normalised, F, GLfloat, GL_FLOAT)            \
  SIZES(ELEMENT, n, conversion, normalised, D, GLdouble, GL_DOUBLE)
#define SIZES(ELEMENT, n, conversion, normalised, letter, type, name) \
  ELEMENT(n##1##letter, 1, conversion, normalised, type, name)        \
  ELEMENT(n##2##letter, 2, conversion, normalised, type, name)        \
  ELEMENT(n##3##letter, 3, conversion, normalised, type, name)        \
  ELEMENT(n##4##letter, 4, conversion, normalised, type, name)

#define PROCEDURES(suffix, size, conversion, normalised, type, name)             \
  void __vaAttribCall##suffix(GLuint index, const void* element) {               \
    const Value v = valueOf<type, size, conversion>(element);                    \
    __glSetCurrentVertexAttrib(index, v.x, v.y, v.z, v.w);                       \
  }                                                                              \
  void __vaAttribVertexCall##suffix(GLuint, const void* element) {               \
    const Value v = valueOf<type, size, conversion>(element);                    \
    currentContext()->dispatch.immediateDispatch.Vertex4f(v.x, v.y, v.z, v.w);   \
  }                                                                              \
  void __vaAttribCopy##suffix(ContextRecord*, const void* element, float* out) { \
    const Value v = valueOf<type, size, conversion>(element);                    \
    std::memcpy(out, &v, sizeof v);                                              \
  }

extern "C" {
ELEMENTS(PROCEDURES)

#define TABLE(type, name, prefix)                  \
  constinit const std::array<type, 88> name = [] { \
    std::array<type, 88> table = {};               \
    ELEMENTS(ENTRY_##prefix)                       \
    return table;                                  \
  }();
#define ENTRY_Call(suffix, size, conversion, normalised, type, name) \
  table[attributeFormat(name, size, normalised)] = __vaAttribCall##suffix;
#define ENTRY_VertexCall(suffix, size, conversion, normalised, type, name) \
  table[attributeFormat(name, size, normalised)] = __vaAttribVertexCall##suffix;
#define ENTRY_Copy(suffix, size, conversion, normalised, type, name) \
  table[attributeFormat(name, size, normalised)] = __vaAttribCopy##suffix;
TABLE(ArrayCallProc, __vaAttribCallTable, Call)
TABLE(ArrayCallProc, __vaAttribVertexCallTable, VertexCall)
TABLE(ArrayFetchProc, __vaAttribCopyTable, Copy)
}
