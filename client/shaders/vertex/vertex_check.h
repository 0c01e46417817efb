// Self-check: a vertex program that is kept, against the same program written for the state of now.
#pragma once

#include "client/shaders/vertex/il_program.h"

void checkVertexProgram(const char* whose, const ILVertexProgram& kept, const ILVertexProgram& now);
