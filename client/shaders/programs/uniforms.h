// Values of uniforms. A program keeps them for each stage, register by register as the linker has placed them; several
// small ones can share a register, so that whole registers are sent.
#pragma once

#include "client/shaders/programs/program_objects.h"

// Where an element's column lies, and how many values it has.
struct UniformShape {
  int columns, rows;  // of a matrix; else one column
};
UniformShape uniformShape(GLenum type);

struct UniformPlace {
  int number, component;  // number -1: the stage does without
};
UniformPlace uniformPlace(const ShUniformInfo& uniform, int language);

extern "C" {
// By the number of components, or of columns.
extern const GlslUniformSetter __glslZOXUniformFloatTable[5], __glslZOXUniformIntTable[5];
extern const GlslMatrixSetter __glslZOXUniformFloatMatrixTable[5];

int __glslZOXGetUniformLocation(const GLSLProgramObject* program, const char* name);  // -1: there is none
void __glslZOXGetUniformFloat(const GLSLProgramObject* program, GLint location, GLfloat* out);
void __glslZOXGetUniformInt(const GLSLProgramObject* program, GLint location, GLint* out);
void __glslZOXGetActiveUniform(const GLSLProgramObject* program, GLuint index, GLsizei room, GLsizei* length,
                               GLint* size, GLenum* type, GLcharARB* name);
}
