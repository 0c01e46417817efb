// Converts GL's state of fragments to registers: tests, blending, fog and related state.
#pragma once

#include "client/core/forward.h"

extern "C" {
// Updates that validation runs for dirty state groups
void __TavikUpdateAlphaTestState(ContextRecord* ctx);
void __TavikUpdateStencilTestState(ContextRecord* ctx);
void __TavikUpdateDepthTestState(ContextRecord* ctx);
void __TavikUpdateFragmentOpState(ContextRecord* ctx);
void __TavikUpdateColorState(ContextRecord* ctx);
void __TavikUpdateFogState(ContextRecord* ctx);
void __TavikUpdateEnvColorState(ContextRecord* ctx);
void __TavikUpdateReverseHiZ(ContextRecord* ctx);
void __TavikUpdateMultisampleState(ContextRecord* ctx);

// Updates before every emission of dirty registers
void __TavikUpdateBlendAlphaTestOpt(ContextRecord* ctx);
void __TavikUpdateHiZEnable(ContextRecord* ctx);
void __TavikUpdateEarlyZState(ContextRecord* ctx);

std::uint32_t __TavikZFuncToHW(ContextRecord* ctx, GLenum function, int reversed);
std::uint32_t __TavikStencilFuncToHW(GLenum function);
std::uint32_t __TavikStencilOpToHW(GLenum operation);
std::uint32_t __TavikBlendSrcFactorToHW(GLenum factor, int* readsDestination);
std::uint32_t __TavikBlendDstFactorToHW(GLenum factor, int* readsDestination);
std::uint16_t double_to_fp16(double value);
int __TavikDetermineFogCoordinateIndex(ContextRecord* ctx);
void __TavikReverseHiZFill(ContextRecord* ctx, int on);
}

// REG_DEPTH_CONTROL for images, which are front-facing in whatever direction their rectangles are drawn.
std::uint32_t depthControlOfImages(const ContextRecord* ctx);
