// The interpreter's own form of a program: decoded once when it is bound, so that a run only fetches, computes and
// stores.
#pragma once

#include <cstdint>

#include "client/context/shaders/tokens.h"
#include "client/context/swrast/il_machine.h"

using ILFile = ILRegisterFile ILVirtualMachine::*;

struct ILStepSource {
  ILFile file;  // null: reads zeros
  std::uint16_t number;
  std::uint8_t type;
  bool plain;                // the register as it is
  std::uint8_t select[4];    // 0-3 components, 4 zero, 5 one
  std::uint8_t negate;       // bit a component
  std::uint32_t arithmetic;  // bits 16-23 of the modifier; 0: select and negate only
  std::uint32_t relative;    // valid when isRelative
  bool isRelative;
};

struct ILStepDestination {
  ILFile file;  // null: nothing is written
  std::uint16_t number;
  std::uint8_t type;
  bool plain;             // all four components, as they are
  std::uint8_t controls;  // ILWriteControl, two bits a component
  bool saturate, isRelative;
  float scale;
  std::uint32_t relative;
};

struct ILStep {
  std::uint32_t token;   // opcode and controls
  std::uint32_t target;  // of flow control: where it continues when it does not go on; see ilCheckProgram
  ILStepDestination dst;
  ILStepSource src[3];
  std::uint32_t literal[4];
};

// Files that can be read or written as operands, by register type.
ILFile ilReadableFile(std::uint32_t type);
ILFile ilWritableFile(std::uint32_t type);
