// Pixel shaders on the chip, as the rest of the driver asks for them.
#pragma once

#include "client/core/forward.h"

struct CompiledPixelShader;
struct PixelShaderState;

extern "C" {
// Makes ChipContext::pixelShader at the first call; at each one its cache starts empty.
void __TavikPixelShaderInitialize(ContextRecord* ctx);
void __TavikILPixelShaderInitialize(ContextRecord* ctx);
void __TavikLoadPixelShaderProgram(ContextRecord* ctx, CompiledPixelShader* shader);
void __TavikLoadCachedPSProgToHwRegs(ContextRecord* ctx, std::uint32_t hwDirty);
void __TavikLoadAllCachedPSProgInstToHwRegs(ContextRecord* ctx);
int __TavikLoadLargePSProgToHwRegs(ContextRecord* ctx, int reload);  // 1: the program does not fit the cache
void __TavikLoadCurrentPixelShader(ContextRecord* ctx);
void __TavikReloadCurrentPixelShader(ContextRecord* ctx);
void DirtyAllPixelShaders(ContextRecord* ctx);
void __TavikDeleteAllUSProgs(ContextRecord* ctx);
// Releases the words of a shader and forgets where they are on the chip. The shader stays its owner's.
void __TavikClearUSProgram(ContextRecord* ctx, CompiledPixelShader* shader);
void __TavikClearVLProgram(ContextRecord* ctx, CompiledPixelShader* shader);
// Chooses the shader for fixed function, and makes it if there is none. `stippled`: makes the current one's second
// layout.
void __TavikILProgramPixelShader(ContextRecord* ctx, int stippled);
// Looks the shader up that the state wants and makes it the current one. 0: it is new and empty, or, when memory has
// run out, still the old one; then there is a GL error.
int __TavikCheckToSeeIfUSProgExists(ContextRecord* ctx);
void __TavikActivateUSProgram(ContextRecord* ctx, CompiledPixelShader* shader);
// How the rasteriser's values reach the shader that draws use; `loadNow`: the image of the registers gets it at once.
std::uint32_t __TavikAdjustPixelShaderInput(ContextRecord* ctx, int loadNow);
// Constants that follow the state of texture units and fog, for the current fixed-function shader.
void __TavikAdjustPixelShaderConstants(ContextRecord* ctx);
// 0: off, 2 or 3: the components of the coordinate that the emulation reads.
void __TavikUpdateUSProgForAAStippleVL(ContextRecord* ctx, int mode);
std::uint32_t* __QuiskLoadPixelShader(std::uint32_t* out, CompiledPixelShader* shader, int layout);
void __glZOXProgramNullPixelShader(ContextRecord* ctx, int noColorBuffer, int mask);
void __glZOXDestroyInternalShaders(ContextRecord* ctx);
void __glZOXDestroyDrawablePrivateShaders(GLDrawable* drawable);
void __TavikAAStippleDestroy(ContextRecord* ctx);
}

// Frees the tokens that a cached shader was made of, with their record. Programs of the application keep theirs.
void releaseShaderRecord(ContextRecord* ctx, CompiledPixelShader& shader);
