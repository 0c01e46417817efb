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
// Chooses, and translates if need be, the shader for fixed function.
void __TavikILProgramPixelShader(ContextRecord* ctx, int keepKey);
std::uint32_t* __QuiskLoadPixelShader(std::uint32_t* out, CompiledPixelShader* shader, int layout);
void __glZOXProgramNullPixelShader(ContextRecord* ctx, int noColorBuffer, int mask);
void __glZOXDestroyInternalShaders(ContextRecord* ctx);
void __glZOXDestroyDrawablePrivateShaders(GLDrawable* drawable);
void __TavikAAStippleDestroy(ContextRecord* ctx);
}
