// The record that every fragment program lives in, whatever made it: fixed function, ARB programs, fragment shaders,
// GLSL, the driver's own effects. A producer asks for the record's size, allocates it filled with zeros, writes the
// tokens, compiles, and activates it when it is to draw.
#pragma once

#include <cstdint>

#include "client/context/shaders/compiled.h"
#include "client/context/shaders/tokens.h"
#include "client/core/forward.h"

// What a program takes of the chip.
struct NativeCounts {
  bool underLimits;
  std::uint32_t aluInstructions, texInstructions, texIndirections, temporaries, parameters;
};

struct ProgramPrivateData {
  bool loaded;  // its state-dependent constants are in place
  ILTokenStream stream;

  // Of fragment shaders made instruction by instruction
  float localConstants[8][4];
  std::uint32_t localConstantMask;
  bool colourSum;
  bool extensionSemantics;

  bool recompile;             // whatever it was made for, it is made anew
  std::uint32_t copies;       // of the first colour, that the program writes for further buffers: a bit each
  ProgramPrivateData* other;  // the same program for the textures that it had before; null: it has had no others

  CompiledPixelShader shader;
  FSScanState scan;
  FSTranslateState work;
  std::uint32_t options;  // with which it was compiled, so that the other layout gets the same
  NativeCounts native;

  // Constant slots of fixed-function shaders
  std::uint32_t fogColourSlot, fogParameterSlot;
};

// Shared by all code that translates a record. Fog and copies of the first colour, as options for `record->options`:
std::uint32_t fogOption(GLenum mode);
std::uint32_t targetOption(const ContextRecord* ctx);
std::uint32_t copiesOf(const ContextRecord* ctx);  // for ProgramPrivateData::copies
std::uint32_t programOptions(ContextRecord* ctx);  // of the ARB program in use
// Makes one layout of `shader` from the record's tokens. Without a context: for a drawable.
FSResult translateLayout(ContextRecord* ctx, ProgramPrivateData& record, CompiledPixelShader& shader, bool quisk,
                         bool stippled);
// Makes the plain layout, for `record->scan.texture` and the buffers of now, and counts what the chip has to run. The
// stippled layout is made when a draw needs it.
FSResult translatePlain(ContextRecord* ctx, ProgramPrivateData& record);

SampledTexture sampledBy(const ContextRecord* ctx, unsigned unit);
// The next translation is for the textures of now.
void takeTextures(const ContextRecord* ctx, ProgramPrivateData& record);
// Was the program translated for the textures and buffers of now?
bool isUpToDate(const ContextRecord* ctx, const ProgramPrivateData& record);
// Puts into `slot` the translation for the state of now. Two are kept, as programs go to and fro between a shadow map
// and an ordinary texture, or between two comparisons.
void followState(ContextRecord* ctx, ProgramPrivateData*& slot);
// What is no parameter of the application's: the viewport for the fragment's position, fog, sizes of rectangles.
void loadStateConstants(ContextRecord* ctx, const ProgramPrivateData* record);
// Was the stippled layout made for the texture unit that the emulation has now?
bool isStippledFor(const ContextRecord* ctx, const CompiledPixelShader& shader);

extern "C" {
std::uint32_t __TavikProgramPrivateDataSize(ContextRecord* ctx);
// 0, -1 for a program that the chip cannot run, -2 for tokens that are no program.
int __TavikCompileILProgram(ContextRecord* ctx, void* program, ProgramPrivateData* record, const ILTokenStream* stream);
int __TavikActivateILProgram(ContextRecord* ctx, ProgramPrivateData* record);
void __TavikFPInitProgramState(ContextRecord* ctx);
void __TavikFPFreeProgramState(ContextRecord* ctx);
// These two free the record.
void __TavikFPDestroyPrivateData(ContextRecord* ctx, ProgramPrivateData* record);
void __TavikFSDestroyPrivateData(ContextRecord* ctx, ProgramPrivateData* record);

std::uint32_t __TavikProgramPrivateDataSizeDP(GLDrawable* drawable);
int __TavikCompileILProgramDP(GLDrawable* drawable, void* ignored, ProgramPrivateData* record,
                              const ILTokenStream* stream);
std::uint32_t* __TavikActivateILProgramDP(GLDrawable* drawable, std::uint32_t* out, ProgramPrivateData* record);

// Writes a program whole, from the first slot of the chip's store on, with constants left out. They return the position
// behind the packets. `extended`: the store has pages.
std::uint32_t* __TavikLoadILProgramVL(ContextRecord* ctx, CompiledPixelShader* shader, int extended);
std::uint32_t* __TavikLoadILProgramVLDP(std::uint32_t* out, CompiledPixelShader* shader, int extended);
std::uint32_t* __TavikEmitPixelShaderRegisters(std::uint32_t* out, CompiledLayout* layout, int extended);
}
