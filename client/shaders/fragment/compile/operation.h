// One instruction of the shader language on its way into ALU pairs: every operand is a register that the chip can read
// as it stands.
#pragma once

#include <cstdint>

#include "client/context/shaders/compiled.h"

struct FSOperand {
  std::uint16_t reg = 0;
  std::uint8_t select[4] = {0, 1, 2, 3};  // ILSelect
  bool negate[4] = {};                    // x, y and z must agree
  bool absolute = false;
  // The presubtract unit's result is read instead, with `reg` as its a.
  std::int8_t presub = -1;  // NeutralPresub
  std::uint16_t presubB = 0;

  bool isPlain() const {
    return select[0] == 0 && select[1] == 1 && select[2] == 2 && select[3] == 3 && !negate[0] && !negate[3] &&
           !absolute && presub < 0;
  }
};
inline FSOperand fsReplicated(std::uint16_t reg, std::uint8_t select) {
  return {.reg = reg, .select = {select, select, select, select}};
}

struct FSOperation {
  std::uint32_t opcode;  // ILOpcode
  std::uint32_t token = 0;
  std::uint16_t destination;
  std::uint8_t writeMode[4] = {1, 1, 1, 1};  // ILWriteControl
  bool clamp = false;
  std::uint8_t scale = 0;
  FSOperand source[3] = {};
  std::uint16_t rows[3] = {};  // that follow the source which is a matrix
};

// Channels with write mode 1, as a mask.
std::uint8_t fsWriteMask(const std::uint8_t (&writeMode)[4]);

inline constexpr std::uint32_t fsProgramSlots = 4094;  // that are written; the last of 4096 stays free
// The most pairs that an operation becomes. More than any program has room for: there is no way to compute it.
unsigned __TavikFSOpExpansionSize(std::uint32_t opcode);

// What an operation needs besides its operands.
struct FSNeeds {
  std::uint8_t scratch = 0;   // bit for each scratch register
  std::uint16_t derived = 0;  // bit for each DerivedConstant
};
FSNeeds fsNeeds(std::uint32_t opcode, std::uint32_t token);

// Appends the pairs that compute one operation. FS_ALU_INSTRUCTIONS: the program is full, nothing was written.
FSResult __TavikFSEmitOperation(FSTranslateState& work, const FSScanState& scan, const FSOperation& operation);

// The next slot, cleared; null when the program is full.
NeutralInstruction* fsNextSlot(FSTranslateState& work);

// A source's selects as the chip's argument code; 0xFF when no code reads red, green and blue like that.
std::uint8_t __TavikFSRGBSelectCode(const std::uint8_t (&select)[4], unsigned slot);
std::uint8_t __TavikFSAlphaSelectCode(std::uint8_t select, unsigned slot);
