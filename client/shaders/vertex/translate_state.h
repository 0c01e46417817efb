// The working state of one translation to the vertex engine.
#pragma once

#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex/expansions.h"

// Selects the expansion of an instruction. Returns VS_OK, VS_INVALID or VS_UNSUPPORTED.
int vsExpansion(const ILInstruction& instruction, const VsTranslateHeader& header, const Expansion*& expansion);

// Types of registers that are only assigned when the whole program is known. The chip has no types with these numbers.
inline constexpr std::uint32_t vsSourceScratch = 8;   // index: scratch temporary
inline constexpr std::uint32_t vsSourceInternal = 9;  // index: internal constant
inline constexpr std::uint32_t vsTargetScratch = 8;
inline constexpr std::uint32_t vsTargetOutput = 9;     // index: kind + 8 * number
inline constexpr std::uint32_t vsTargetPosition = 10;  // copy of the position for the fragment stage

enum VsOutputKind : std::uint32_t {
  VS_OUT_POSITION = 1,
  VS_OUT_COLOR = 2,
  VS_OUT_SECONDARY = 3,
  VS_OUT_POINT_SIZE = 4,
  VS_OUT_TEXCOORD = 5,
  VS_OUT_FOG = 6,
  VS_OUT_GENERIC = 7,
};

inline constexpr unsigned vsTemporaries = 32;
inline constexpr unsigned vsScratch = 12;             // for expansions and staged results
inline constexpr unsigned vsPortScratch = vsScratch;  // two more, for operands that would need a second read port
inline constexpr unsigned vsInternalConstants = 13;

struct VsLoop {
  std::uint32_t loopRegister, count, counter, step;
  std::uint32_t first, end;  // first instruction of the body, and first one after it
  bool opened, closed;
};
struct VsCall {
  std::uint32_t label, after;  // `after`: instruction before the call; 0xFF: none
};
struct VsLabel {
  std::uint32_t label, first, end;
  bool returned;
};

struct VsTranslateState {
  const VsTranslateHeader* header;
  VaryingRouting routing = {};

  PvsInstruction code[vsMaxInstructions];
  std::uint32_t count = 0;

  VsConstant constants[vsConstants] = {};
  bool constantUsed[vsConstants] = {};
  bool internalUsed[vsInternalConstants] = {};
  bool temporaryUsed[vsTemporaries] = {};
  bool scratchUsed[vsScratch + 2] = {};
  std::uint32_t inputCount = 0;
  std::uint16_t outputWritten[8] = {};  // by kind; one bit per register

  VsLoop loops[vsFlowRecords];
  std::uint32_t loopCount = 0;
  VsCall calls[vsFlowRecords];
  std::uint32_t callCount = 0;
  VsLabel labels[vsFlowRecords];
  std::uint32_t labelCount = 0;
};

// Translates one instruction. Returns a VsResult.
int vsTranslateInstruction(VsTranslateState& state, const ILInstruction& instruction);
// Assigns all registers and fills `program`. Returns a VsResult.
int vsFinishProgram(VsTranslateState& state, CompiledVertexProgram& program);
// Appends a NOP. False: the program is full.
bool vsEmitNop(VsTranslateState& state);
// Values of the internal constants.
extern const float vsInternalValues[vsInternalConstants][4];
