// Constants of a translated program: those that it defines, those that instruction expansions need, those that depend
// on GL state, and the application's parameters.
#pragma once

#include "client/context/shaders/compiled.h"

extern "C" {
// Converts to the chip's 24-bit floats. They have no infinities: large numbers become the largest one, small ones 0.
std::uint32_t FloatToS16E7(std::uint32_t ieeeSingle);

// Returns 1 if the slot's value has changed.
int __TavikFSSetConstantSlot(CompiledPixelShader* shader, unsigned slot, float x, float y, float z, float w,
                             bool floatFormat);

// Sets a parameter of the application in the interpreter and in each of `count` translations.
void __TavikILFSLoadExternalConstantFloat(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work,
                                          int count, unsigned number, float x, float y, float z, float w);
// Constants that depend on GL state, if the program uses them. They are uploaded again only if one has changed.
void __TavikILFSLoadRectScaleShadowFail(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work);
void __TavikILFSLoadViewportScaleBias(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work);
void __TavikILFSLoadFog(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work);
void __TavikLoadDerivedConstants(ContextRecord* ctx);
void DestroyDerivedConstantList(std::uint32_t list);
// Loads the parameters of the GLSL program in use, or those of an ARB program that was given as IL tokens.
void __TavikILFSLoadConstants(ContextRecord* ctx);
}
