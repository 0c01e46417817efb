// Loads the uniforms of linked programs to the chip and to the interpreter.
#pragma once

#include "client/shaders/programs/translations.h"

// Reads changed uniforms: built-in ones, and those that the application has set in any context.
void takeValues(ContextRecord* ctx, const GLSLProgramObject& program, GLSLChipProgramData& data, int language);
// Copies the uniforms to the constants of the translated vertex program, except those that the program defines.
void __TavikGLSLVSLoadParameters(GLSLChipProgramData& data);
// Loads fragment uniforms for the chip and the interpreter.
void loadFragmentConstants(ContextRecord* ctx, GLSLChipProgramData& data);
