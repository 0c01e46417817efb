// A fixed-function vertex program while it is written, as far as the shader language's encoders see it.
#pragma once

#include "client/chip/program_hooks.h"

enum FfxTempKind : std::int32_t { FFX_TEMP_WHOLE = 0, FFX_TEMP_THREE = 1, FFX_TEMP_ONE = 2 };

struct FfxTempDescriptor {
  std::int32_t kind;
  std::int32_t index;  // -1: not allocated
  bool write[4];
  std::int32_t select[4];
};

struct FfxProgram {
  ContextRecord* context;
  ILVertexProgram* il;  // null for a program of the vertex engine's own instructions
  std::int32_t (*allocateTemp)(FfxProgram* program, std::int32_t kind, FfxTempDescriptor* descriptor);
  void (*freeTemp)(FfxProgram* program, FfxTempDescriptor* descriptor);
};
