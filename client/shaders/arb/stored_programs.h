// The driver's own replacements for fragment programs that it recognises (known_shaders.h). Each byte is XORed with the
// key.
#pragma once

#include <string_view>

#include "client/context/chip/device_ids.h"
#include "client/context/context.h"

constexpr char storedProgramKey = 0x5A;

// One text for chips that support long programs, and one for the others. Empty: no replacement. Texts must give the
// same image as the original program.
constexpr std::string_view storedPrograms[2] = {};

inline std::string_view storedProgramFor(const ContextRecord* ctx) {
  return storedPrograms[!(ctx->chipContext.flags & (CHIP_FERRON | CHIP_QUISK))];
}

// Replaces the bound program; glGetProgramString still returns the application's text. False: nothing has changed.
bool loadStoredProgram(ContextRecord* ctx, std::string_view stored);
