// The info log of glLinkProgram.
#pragma once

#include "client/shaders/programs/translations.h"

// `data`: the translation, whose results are reported for each stage; null: not linked, or out of memory.
void __TavikGLSLLinkMessages(const ContextRecord* ctx, GLSLProgramObject& program, const GLSLLinkInterface& link,
                             const GLSLChipProgramData* data);
