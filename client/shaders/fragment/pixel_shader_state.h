// Which fragment program the chip of a context runs.
#pragma once

#include "client/core/forward.h"

struct CompiledPixelShader;
struct ProgramPrivateData;

struct PixelShaderState {
  CompiledPixelShader* current;         // what draws use
  CompiledPixelShader* currentProgram;  // the application's, whether draws use it or not
  CompiledPixelShader* constantsOwner;  // whose constants the chip has; null: they are loaded again
  CompiledPixelShader* storeOwner;      // whose code was written last
  ProgramPrivateData* record;           // whose state-dependent constants are in place
  bool stippled;                        // the stippled layout of every program is in use
};
