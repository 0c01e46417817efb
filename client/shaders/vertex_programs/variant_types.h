// The numbers that glVariant takes: the letters of the call, their type and its name.
#pragma once

#define VARIANT_TYPES(VARIANT)             \
  VARIANT(b, GLbyte, GL_BYTE)              \
  VARIANT(s, GLshort, GL_SHORT)            \
  VARIANT(i, GLint, GL_INT)                \
  VARIANT(f, GLfloat, GL_FLOAT)            \
  VARIANT(d, GLdouble, GL_DOUBLE)          \
  VARIANT(ub, GLubyte, GL_UNSIGNED_BYTE)   \
  VARIANT(us, GLushort, GL_UNSIGNED_SHORT) \
  VARIANT(ui, GLuint, GL_UNSIGNED_INT)
