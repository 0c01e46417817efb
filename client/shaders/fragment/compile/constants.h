// The constants of a translated program: those that it defines, those that its instructions need, and those that follow
// the GL state or are set by the application.
#pragma once

#include "client/context/shaders/compiled.h"

extern "C" {
// The chip's 24-bit floats, without infinities: too large is the largest, too small is 0.
std::uint32_t FloatToS16E7(std::uint32_t ieeeSingle);

// 1: the slot held something else before.
int __TavikFSSetConstantSlot(CompiledPixelShader* shader, unsigned slot, float x, float y, float z, float w,
                             bool floatFormat);

// A parameter of the application, for the interpreter and for each of `count` translations.
void __TavikILFSLoadExternalConstantFloat(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work,
                                          int count, unsigned number, float x, float y, float z, float w);
// What follows the GL state; each does nothing for a program that does not ask. The chip gets the constants again only
// when one of them has changed.
void __TavikILFSLoadRectScaleShadowFail(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work);
void __TavikILFSLoadViewportScaleBias(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work);
void __TavikILFSLoadFog(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work);
void __TavikLoadDerivedConstants(ContextRecord* ctx);
void DestroyDerivedConstantList(std::uint32_t list);
// The application's parameters of the program in use, where the chip's state groups do not load them.
void __TavikILFSLoadConstants(ContextRecord* ctx);
}
