// Record of a compiled fragment program, common to all kinds: fixed function, ARB programs, fragment shaders, GLSL and
// internal shaders. The producer allocates it zero-filled, with the size that __TavikProgramPrivateDataSize returns,
// emits the IL tokens, compiles it, and activates it for drawing.
#pragma once

#include <cstdint>

#include "client/context/shaders/compiled.h"
#include "client/context/shaders/tokens.h"
#include "client/core/forward.h"

// Chip resources that a program uses.
struct NativeCounts {
  bool underLimits;
  std::uint32_t aluInstructions, texInstructions, texIndirections, temporaries, parameters;
};

struct ProgramPrivateData {
  bool loaded;  // false: constants and registers are reloaded at the next activation
  ILTokenStream stream;

  // Fragment shaders (GL_FRAGMENT_SHADER_ZOX)
  float localConstants[8][4];
  std::uint32_t localConstantMask;
  bool colourSum;
  bool extensionSemantics;

  bool recompile;             // must be compiled again before it is used
  std::uint32_t copies;       // colour outputs to which the program copies the first one; bit k: output k + 1
  ProgramPrivateData* other;  // the same program, translated for its previous textures; null: none

  CompiledPixelShader shader;
  FSScanState scan;
  FSTranslateState work;
  std::uint32_t options;  // FSOption; both layouts are compiled with the same
  NativeCounts native;

  // Constant slots of fixed-function shaders
  std::uint32_t fogColourSlot, fogParameterSlot;
};

// Options for ProgramPrivateData::options: fog mode, and copying of the first colour output to others.
std::uint32_t fogOption(GLenum mode);
std::uint32_t targetOption(const ContextRecord* ctx);
std::uint32_t replicateMaskOf(const ContextRecord* ctx);  // value of ProgramPrivateData::copies
std::uint32_t programOptions(ContextRecord* ctx);         // for the ARB program in use
// Translates the record's tokens into one layout of `shader`. Without a context: for a drawable.
FSResult translateLayout(ContextRecord* ctx, ProgramPrivateData& record, CompiledPixelShader& shader, bool quisk,
                         bool stippled);
// Translates the plain layout, for `record.scan.texture` and the current draw buffers, and sets `record.native`. The
// stippled layout is translated when a draw needs it.
FSResult translatePlain(ContextRecord* ctx, ProgramPrivateData& record);

SampledTexture sampledTextureOf(const ContextRecord* ctx, unsigned unit);
// Copies the state of the current textures into the record, for the next translation.
void copyTextureState(const ContextRecord* ctx, ProgramPrivateData& record);
// Does the translation match the current textures and draw buffers?
bool isUpToDate(const ContextRecord* ctx, const ProgramPrivateData& record);
// Replaces `slot` by a translation for the current state. The previous one is kept, because programs alternate between
// a shadow map and an ordinary texture, or between two comparison functions.
void updateTranslation(ContextRecord* ctx, ProgramPrivateData*& slot);
// Loads constants that depend on GL state: viewport (for the window position), fog, sizes of rectangle textures.
void loadStateConstants(ContextRecord* ctx, const ProgramPrivateData* record);
// Was the stippled layout translated for the texture unit that the stipple emulation uses now?
bool isStippledFor(const ContextRecord* ctx, const CompiledPixelShader& shader);

extern "C" {
std::uint32_t __TavikProgramPrivateDataSize(ContextRecord* ctx);
// Returns 0; -1: the chip cannot run the program; -2: the tokens are invalid.
int __TavikCompileILProgram(ContextRecord* ctx, void* program, ProgramPrivateData* record, const ILTokenStream* stream);
int __TavikActivateILProgram(ContextRecord* ctx, ProgramPrivateData* record);
void __TavikFPInitProgramState(ContextRecord* ctx);
void __TavikFPFreeProgramState(ContextRecord* ctx);
// Both free the record.
void __TavikFPDestroyPrivateData(ContextRecord* ctx, ProgramPrivateData* record);
void __TavikFSDestroyPrivateData(ContextRecord* ctx, ProgramPrivateData* record);

std::uint32_t __TavikProgramPrivateDataSizeDP(GLDrawable* drawable);
int __TavikCompileILProgramDP(GLDrawable* drawable, void* ignored, ProgramPrivateData* record,
                              const ILTokenStream* stream);
std::uint32_t* __TavikActivateILProgramDP(GLDrawable* drawable, std::uint32_t* out, ProgramPrivateData* record);

// Emit a whole program, without its constants, to the start of the chip's program store. They return the new end of the
// packets. `extended`: the store has several banks.
std::uint32_t* __TavikLoadILProgramVL(ContextRecord* ctx, CompiledPixelShader* shader, int extended);
std::uint32_t* __TavikLoadILProgramVLDP(std::uint32_t* out, CompiledPixelShader* shader, int extended);
std::uint32_t* __TavikEmitPixelShaderRegisters(std::uint32_t* out, CompiledLayout* layout, int extended);
}
