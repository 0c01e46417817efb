// Self-check: compares a cached fragment program with one that is generated and translated from the current state.
#pragma once

#include "client/shaders/fragment/program.h"

// `shader` was translated from the record; `tokens` and `options` are what the current state would result in.
void checkTranslation(ContextRecord* ctx, const char* whose, const ProgramPrivateData& record,
                      const CompiledPixelShader& shader, const ILTokenStream& tokens, std::uint32_t options);
