// The application's fragment program as the chip would run it, with the textures and buffers of now: for some the chip
// needs more instructions.
#pragma once

#include "client/core/forward.h"

struct ProgramPrivateData;

// Of ARB programs and the shading language. Null: there is no such program, or no memory.
const ProgramPrivateData* fragmentTranslation(ContextRecord* ctx);
bool chipRefusesFragmentProgram(ContextRecord* ctx);  // so the processor has to run it
