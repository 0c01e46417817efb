// The info log of glLinkProgram.
#pragma once

#include "client/shaders/programs/translations.h"

// `data`: the translation, which says where each stage will run; null: the program is not linked, or there is no
// memory.
void __TavikGLSLLinkMessages(const ContextRecord* ctx, GLSLProgramObject& program, const GLSLLinkInterface& link,
                             const GLSLChipProgramData* data);
