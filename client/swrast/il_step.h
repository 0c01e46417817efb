// IL programs as the interpreter runs them: decoded once when they are bound.
#pragma once

#include <cstdint>

#include "client/context/shaders/tokens.h"
#include "client/context/swrast/il_machine.h"

using ILFile = ILRegisterFile ILVirtualMachine::*;

struct ILStepSource {
  ILFile file;  // null: reads zeros
  std::uint16_t number;
  std::uint8_t type;
  bool plain;                // no swizzle or other modifiers
  std::uint8_t select[4];    // 0-3 components, 4 zero, 5 one
  std::uint8_t negate;       // one bit per component
  std::uint32_t arithmetic;  // bits 16-23 of the modifier; 0: select and negate only
  std::uint32_t relative;    // valid when isRelative
  bool isRelative;
};

struct ILStepDestination {
  ILFile file;  // null: nothing is written
  std::uint16_t number;
  std::uint8_t type;
  bool plain;             // neither scaled nor saturated
  std::uint8_t controls;  // ILWriteControl, two bits per component
  bool saturate, isRelative;
  float scale;
  std::uint32_t relative;
};

struct ILStep {
  std::uint32_t token;   // opcode and controls
  std::uint32_t target;  // flow control: where a taken jump continues, see ilCheckProgram
  ILStepDestination dst;
  ILStepSource src[3];
  std::uint32_t literal[4];
};

// Register file for source or destination operands of a type; null: none.
ILFile ilReadableFile(std::uint32_t type);
ILFile ilWritableFile(std::uint32_t type);
