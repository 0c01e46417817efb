// Pixel shaders on the chip, as the rest of the driver asks for them.
#pragma once

#include "client/core/forward.h"

struct PixelShaderState;
struct ProgramPrivateData;

extern "C" {
// Makes ChipContext::pixelShader at the first call; at each one its cache starts empty.
void __TavikPixelShaderInitialize(ContextRecord* ctx);
void __TavikILPixelShaderInitialize(ContextRecord* ctx);
void __TavikLoadPixelShaderProgram(ContextRecord* ctx, ProgramPrivateData* program);
void __TavikLoadCachedPSProgToHwRegs(ContextRecord* ctx, std::uint32_t hwDirty);
void __TavikLoadAllCachedPSProgInstToHwRegs(ContextRecord* ctx);
int __TavikLoadLargePSProgToHwRegs(ContextRecord* ctx, int reload);  // 1: the program does not fit the cache
void __TavikLoadCurrentPixelShader(ContextRecord* ctx);
void __TavikReloadCurrentPixelShader(ContextRecord* ctx);
void DirtyAllPixelShaders(ContextRecord* ctx);
void __TavikDeleteAllUSProgs(ContextRecord* ctx);
void __TavikClearUSProgram(ContextRecord* ctx, ProgramPrivateData* program);
void __glZOXProgramNullPixelShader(ContextRecord* ctx, int noColorBuffer, int mask);
void __glZOXDestroyInternalShaders(ContextRecord* ctx);
void __glZOXDestroyDrawablePrivateShaders(GLDrawable* drawable);
void __TavikAAStippleDestroy(ContextRecord* ctx);
}
