// Types of glVariant: suffix of the call, C type, and GL's name of the type.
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
