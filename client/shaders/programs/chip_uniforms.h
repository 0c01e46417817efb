// Passes the uniforms of GLSL programs to the chip and to the interpreter.
#pragma once

#include "client/shaders/programs/translations.h"

// Updates a stage's values in `data`: uniforms that any context has set for the program, and built-in ones, which
// depend on GL state.
void takeValues(ContextRecord* ctx, const GLSLProgramObject& program, GLSLChipProgramData& data, int language);
// Copies the vertex stage's values into the constants of its translation, except those that the translation defines.
void __TavikGLSLVSLoadParameters(GLSLChipProgramData& data);
// Loads the fragment stage's values for the chip and the interpreter.
void loadFragmentConstants(ContextRecord* ctx, GLSLChipProgramData& data);
