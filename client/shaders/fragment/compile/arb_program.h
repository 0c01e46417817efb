// ARB fragment programs: translation to IL, and compilation for a context.
#pragma once

#include "client/context/shaders/tokens.h"
#include "client/core/forward.h"

struct FragmentProgramObject;
struct ParsedFragmentProgram;
struct ProgramPrivateData;

// The context is used only for memory allocation.
void translateFragmentProgram(ContextRecord* ctx, const ParsedFragmentProgram& parsed, ILTokenStream& stream);

// Translation of the program in use for the current state; null: out of memory.
const ProgramPrivateData* arbTranslation(ContextRecord* ctx);

// The record must have been compiled by this context, whose chip state and interpreter can still refer to it.
void discardCompiled(ContextRecord* ctx, ProgramPrivateData* record);

// Collects what a program given as IL tokens uses. False: the tokens are not a fragment program.
bool __glZOXFPScanBinaryIL(ContextRecord* ctx, ParsedFragmentProgram& parsed);

extern "C" {
// Compiles the fragment program in use for this context, unless that has been done and `force` is 0. If it is also used
// for drawing, updates its parameters and activates it. 0: failed; with `force`, also if the chip cannot run the
// program.
int __glZOXFPCompileCurrentProgram(ContextRecord* ctx, int force);

// Compiles a program that was given as IL tokens. 0: they are invalid. What the chip cannot run is left to the
// interpreter.
int __TavikILFSBackDoor(ContextRecord* ctx, FragmentProgramObject* object);
// The only parameters of such a program are those that depend on the viewport.
void __TavikILFSBackDoorLoadParameters(ContextRecord* ctx, const FragmentProgramObject* object);
}
