// Uniforms of linked programs on their way to the chip and to the interpreter.
#pragma once

#include "client/shaders/programs/translations.h"

// Reads the uniforms that have changed since the last call: the application's, in whichever context it has set them,
// and those that follow GL's state.
void takeValues(ContextRecord* ctx, const GLSLProgramObject& program, GLSLChipProgramData& data, int language);
// Into the constants of the translated program, between those that are its own.
void __TavikGLSLVSLoadParameters(GLSLChipProgramData& data);
// For the chip and the interpreter.
void loadFragmentConstants(ContextRecord* ctx, GLSLChipProgramData& data);
