// The info log of glLinkProgram.
#pragma once

#include "client/shaders/programs/translations.h"

// `data`: the translation, which determines where each stage runs. Null: the link has failed, or out of memory.
void __TavikGLSLLinkMessages(const ContextRecord* ctx, GLSLProgramObject& program, const GLSLLinkInterface& link,
                             const GLSLChipProgramData* data);
