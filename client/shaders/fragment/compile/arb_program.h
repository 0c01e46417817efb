// ARB fragment programs in the shader language.
#pragma once

#include "client/context/shaders/tokens.h"
#include "client/core/forward.h"

struct FragmentProgramObject;
struct ParsedFragmentProgram;
struct ProgramPrivateData;

// The context is only asked for memory.
void translateFragmentProgram(ContextRecord* ctx, const ParsedFragmentProgram& parsed, ILTokenStream& stream);

// Of the program in use, for the state of now; null: no memory.
const ProgramPrivateData* arbTranslation(ContextRecord* ctx);

// The record must be one of this context: its chip state and its interpreter may still point to it.
void discardCompiled(ContextRecord* ctx, ProgramPrivateData* record);

// Finds what a program that was handed over as tokens uses; false for tokens that are no fragment program.
bool __glZOXFPScanBinaryIL(ContextRecord* ctx, ParsedFragmentProgram& parsed);

extern "C" {
// Compiles the bound fragment program for this context, unless that was done before and `force` is 0, brings its
// parameters up to date and makes it the chip's when fragment programs are on. 0: the chip cannot run it.
int __glZOXFPCompileCurrentProgram(ContextRecord* ctx, int force);
// Whatever of a compiled program's constants follows GL's state or is set by the application.

// For programs that were handed over as tokens of the shader language. 0: they are none. What the chip cannot run of
// the others is left to the interpreter.
int __TavikILFSBackDoor(ContextRecord* ctx, FragmentProgramObject* object);
// Such a program has no parameters but those that follow the viewport.
void __TavikILFSBackDoorLoadParameters(ContextRecord* ctx, const FragmentProgramObject* object);
}
