// Fragment programs of the driver's own, which take the place of those that it knows (known_shaders.h). Each byte is
// combined with the key.
#pragma once

#include <string_view>

#include "client/context/chip/device_ids.h"
#include "client/context/context.h"

constexpr char storedProgramKey = 0x5A;

// For chips that run long programs, and for the others. Empty: the application's program stays. A text belongs here
// once it gives the same picture.
constexpr std::string_view storedPrograms[2] = {};

inline std::string_view storedProgramFor(const ContextRecord* ctx) {
  return storedPrograms[!(ctx->chipContext.flags & (CHIP_FERRON | CHIP_QUISK))];
}

// Replaces the bound program, while GL's queries still return the application's text. False: nothing has changed.
bool loadStoredProgram(ContextRecord* ctx, std::string_view stored);
