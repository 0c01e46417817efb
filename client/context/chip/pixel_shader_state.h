// Pixel shaders of a context: which one draws, those that were made for fixed-function state, and what of all of them
// lies in the chip's store.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "client/context/shaders/compiled.h"
#include "client/context/shaders/internal_shaders.h"
#include "client/core/bytes_hash.h"

struct StippleRecord;

constexpr std::uint32_t storePairs = 64, storeTextures = 32;

// Shaders for fixed-function state, found again by it. The first one is the default: it draws until there is another.
struct PixelShaderCache {
  std::vector<std::unique_ptr<CompiledPixelShader>> shaders;
  std::unordered_map<FfxPixelState, CompiledPixelShader*, BytesHash> byState;
};

// Programs lie side by side in the store, so that a change between them writes one register. What the chip has of it:
struct PixelShaderStore {
  std::vector<CompiledPixelShader*> placed;
  std::uint32_t pairsUsed, texturesUsed;
  bool inUse;  // false: a program that fills all of it was written there
  std::uint32_t rgb[storePairs], rgbAddress[storePairs], alpha[storePairs], alphaAddress[storePairs];
  std::uint32_t extension[storePairs];
  std::uint32_t texture[storeTextures];
};

struct PixelShaderState {
  CompiledPixelShader* current;         // what draws use
  CompiledPixelShader* currentProgram;  // the application's, whether draws use it or not
  CompiledPixelShader* constantsOwner;  // whose constants the chip has; null: they are loaded again
  const CompiledLayout* imageLayout;    // which of its layouts the image of the registers describes
  CompiledPixelShader* storeOwner;      // whose code was written last
  ProgramPrivateData* record;           // whose state-dependent constants are in place
  bool stippled;                        // the stippled layout of every program is in use

  CompiledPixelShader* chosen;  // a driver's own, which draws whatever the state is; null: none
  PixelShaderCache cache;
  PixelShaderStore store;

  // Registers that the chip's image has no room for or no address: constants 32 on have those of the first ones.
  std::uint64_t constantsInUse;
  std::uint32_t upperConstants[fragmentConstants - 32][4];
  std::uint32_t routes;  // routing words

  ProgramPrivateData* internal[CONTEXT_SHADER_COUNT];  // null until first wanted

  StippleRecord* stipple;            // the emulation in force
  StippleRecord* stippleRecords;     // the latest first
  std::uint8_t spriteSets;           // bit for bit, those that points get new coordinates in
  std::int32_t primitiveClass = -1;  // the primitive type that the routing is set for; -1: look again

  bool asksAlternative;  // a second compiler, before a program is translated
  void* alternativeCompiler;
};

void startCache(PixelShaderCache& cache);

// The application's program, if it is to draw as it stands.
CompiledPixelShader* programShaderInUse(const ContextRecord* ctx);
