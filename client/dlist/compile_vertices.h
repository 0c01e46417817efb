// Recording functions that glArrayElement needs, but that are not GL functions: glVertexAttrib for types that GL lacks.
#pragma once

#include "client/core/gl_zox.h"

#define LIST_ATTRIBUTE(name, type) void __gllc_##name(GLuint index, const type* v);
#define LIST_ATTRIBUTE_TYPES(size, letter)                     \
  LIST_ATTRIBUTE(VertexAttrib##size##letter##bvARB, GLbyte)    \
  LIST_ATTRIBUTE(VertexAttrib##size##letter##ubvARB, GLubyte)  \
  LIST_ATTRIBUTE(VertexAttrib##size##letter##svARB, GLshort)   \
  LIST_ATTRIBUTE(VertexAttrib##size##letter##usvARB, GLushort) \
  LIST_ATTRIBUTE(VertexAttrib##size##letter##ivARB, GLint)     \
  LIST_ATTRIBUTE(VertexAttrib##size##letter##uivARB, GLuint)   \
  LIST_ATTRIBUTE(VertexAttrib##size##letter##fvARB, GLfloat)   \
  LIST_ATTRIBUTE(VertexAttrib##size##letter##dvARB, GLdouble)

extern "C" {
LIST_ATTRIBUTE_TYPES(1, )
LIST_ATTRIBUTE_TYPES(2, )
LIST_ATTRIBUTE_TYPES(3, )
LIST_ATTRIBUTE_TYPES(4, )
LIST_ATTRIBUTE_TYPES(1, N)
LIST_ATTRIBUTE_TYPES(2, N)
LIST_ATTRIBUTE_TYPES(3, N)
LIST_ATTRIBUTE_TYPES(4, N)
}
#undef LIST_ATTRIBUTE_TYPES
#undef LIST_ATTRIBUTE
