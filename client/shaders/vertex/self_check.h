// Self-check: compares a cached vertex program with the one that would be generated now.
#pragma once

#include "client/shaders/vertex/il_program.h"

void checkVertexProgram(const char* whose, const ILVertexProgram& kept, const ILVertexProgram& now);
