// Self-check: a fragment program that is kept, against the same program written and translated for the state of now.
#pragma once

#include "client/shaders/fragment/program.h"

// `shader` was made from the record; `tokens` and `options` are what its producer would translate now.
void checkTranslation(ContextRecord* ctx, const char* whose, const ProgramPrivateData& record,
                      const CompiledPixelShader& shader, const ILTokenStream& tokens, std::uint32_t options);
