// Pixel shaders on the chip, as the rest of the driver asks for them.
#pragma once

#include "client/core/forward.h"

struct CompiledPixelShader;
struct InputAdjustState;
struct OutputLayoutBlock;
struct PixelShaderState;

extern "C" {
void __TavikILPixelShaderInitialize(ContextRecord* ctx);  // makes ChipContext::pixelShader and its cache, if need be
void __TavikPixelShaderInitialize(ContextRecord* ctx);    // and what the driver draws with; the store counts as empty
void __TavikLoadPixelShaderProgram(ContextRecord* ctx, CompiledPixelShader* shader);
void __TavikLoadCachedPSProgToHwRegs(ContextRecord* ctx, std::uint32_t hwDirty);
void __TavikLoadAllCachedPSProgInstToHwRegs(ContextRecord* ctx);
int __TavikLoadLargePSProgToHwRegs(ContextRecord* ctx, int reload);  // 1: the program does not fit the cache
void __TavikLoadCurrentPixelShader(ContextRecord* ctx);
void __TavikReloadCurrentPixelShader(ContextRecord* ctx);
// Validation ends with this: whatever has changed, fixed-function fragments have the shader for it.
void followFixedFragments(ContextRecord* ctx);
void DirtyAllPixelShaders(ContextRecord* ctx);
int __TavikDeleteAllUSProgs(ContextRecord* ctx);
void __TavikPixelShaderDestroy(ContextRecord* ctx);  // the last routine here that a context calls
// Releases the words of a shader and forgets where they are on the chip. The shader stays its owner's.
void __TavikClearUSProgram(ContextRecord* ctx, CompiledPixelShader* shader);
// Chooses the shader for fixed function, and makes it if there is none. `stippled`: makes the current one's second
// layout.
void __TavikILProgramPixelShader(ContextRecord* ctx, int stippled);
// Looks the shader up that the state wants and makes it the current one. 0: it is new and empty, or, when memory has
// run out, still the old one; then there is a GL error.
int __TavikCheckToSeeIfUSProgExists(ContextRecord* ctx);
// Into the chip's store; then into the image of its registers, as far as that does not hold it yet.
void __TavikPlaceUSProgram(ContextRecord* ctx, CompiledPixelShader* shader);
void __TavikActivateUSProgram(ContextRecord* ctx, CompiledPixelShader* shader);
// How the rasteriser's values reach the shader that draws use; `loadNow`: the image of the registers gets it at once.
std::uint32_t __TavikAdjustPixelShaderInput(ContextRecord* ctx, int loadNow);
void __TavikProgramNullShaderInput(ContextRecord* ctx, OutputLayoutBlock* output);
// Constants that follow the state of texture units and fog, for the current fixed-function shader.
void __TavikAdjustPixelShaderConstants(ContextRecord* ctx);
// 0: off, 2 or 3: the components of the coordinate that the emulation reads.
void __TavikUpdateUSProgForAAStippleVL(ContextRecord* ctx, int mode);
void unLoadAllUSprogs(ContextRecord* ctx);
void __QuiskLoadPixelShaderProgram(ContextRecord* ctx, CompiledPixelShader* shader);
void __QuiskLoadAllCachedPSProgInstToHwRegs(ContextRecord* ctx);
std::uint32_t* __QuiskLoadPixelShader(std::uint32_t* out, CompiledPixelShader* shader, int layout);
// The colour as it comes; `clamped`: within 0 and 1. What it was first made with holds.
void __glZOXProgramNullPixelShader(ContextRecord* ctx, int clamped, int mask);
void __glZOXDestroyInternalShaders(ContextRecord* ctx);
void __glZOXDestroyDrawablePrivateShaders(GLDrawable* drawable);
void __TavikAAStippleDestroy(ContextRecord* ctx);
}

// Writes what has changed of the pixel shader, and these groups too, unless the processor draws: then it waits.
void sendPixelShader(ContextRecord* ctx, std::uint32_t groups);
// Do colours stay within 0 and 1 in the buffer that is drawn to?
bool clampsColors(const ContextRecord* ctx);

// For shaders whose vertices are always the same.
void routeInputs(OutputLayoutBlock& output, const InputAdjustState& vertex, bool quisk);

// Frees the tokens that a cached shader was made of, with their record. Programs of the application keep theirs.
void releaseShaderRecord(ContextRecord* ctx, CompiledPixelShader& shader);
