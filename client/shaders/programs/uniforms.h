// Uniform values. A program stores them for each stage, in the registers that the linker has assigned. Small uniforms
// can share a register, so only whole registers are uploaded.
#pragma once

#include "client/shaders/programs/program_objects.h"

// Size of an element.
struct UniformShape {
  int columns, rows;  // of a matrix; else one column
};
UniformShape uniformShape(GLenum type);

struct UniformPlace {
  int number, component;  // number -1: not used by the stage
};
UniformPlace uniformPlace(const ShUniformInfo& uniform, int language);

extern "C" {
int __glslZOXGetUniformLocation(const GLSLProgramObject* program, const char* name);  // -1: there is none
void __glslZOXGetUniformFloat(const GLSLProgramObject* program, GLint location, GLfloat* out);
void __glslZOXGetUniformInt(const GLSLProgramObject* program, GLint location, GLint* out);
void __glslZOXGetActiveUniform(const GLSLProgramObject* program, GLuint index, GLsizei room, GLsizei* length,
                               GLint* size, GLenum* type, GLcharARB* name);
}
