// IL instruction whose operands the chip can read directly, ready to be expanded into ALU pairs.
#pragma once

#include <cstdint>

#include "client/context/shaders/compiled.h"

struct FSOperand {
  std::uint16_t reg = 0;
  std::uint8_t select[4] = {0, 1, 2, 3};  // ILSelect
  bool negate[4] = {};                    // must be equal for x, y and z
  bool absolute = false;
  // Reads the result of the presubtract unit, computed from `reg` and `presubB`.
  std::int8_t presub = -1;  // NeutralPresub; -1: unused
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
  std::uint16_t rows[3] = {};  // registers of a matrix source after the first
};

// Mask of the channels with IL_WRITE.
std::uint8_t fsWriteMask(const std::uint8_t (&writeMode)[4]);

inline constexpr std::uint32_t fsProgramSlots = 4094;  // limit for FSTranslateState::next; 4096 slots are allocated
// Maximum number of pairs that an operation expands to; above fsProgramSlots: the chip cannot compute it.
unsigned __TavikFSOpExpansionSize(std::uint32_t opcode);

// Scratch registers and constants that an operation's expansion needs.
struct FSNeeds {
  std::uint8_t scratch = 0;   // one bit per scratch register
  std::uint16_t derived = 0;  // one bit per DerivedConstant
};
FSNeeds fsNeeds(std::uint32_t opcode, std::uint32_t token);

// Appends the pairs that compute one operation. FS_ALU_INSTRUCTIONS: the program is full, nothing was written.
FSResult __TavikFSEmitOperation(FSTranslateState& work, const FSScanState& scan, const FSOperation& operation);

// Allocates the next slot and clears it; null: the program is full.
NeutralInstruction* fsNextSlot(FSTranslateState& work);

// Argument code for a swizzle of source `slot`. 0xFF: the chip does not support this swizzle for RGB.
std::uint8_t __TavikFSRGBSelectCode(const std::uint8_t (&select)[4], unsigned slot);
std::uint8_t __TavikFSAlphaSelectCode(std::uint8_t select, unsigned slot);
