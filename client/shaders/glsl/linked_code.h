// A stage while its program is put together: all functions in one list, with linked registers. Only temporaries have no
// numbers yet. The passes run in the order in which they stand here.
#pragma once

#include "client/shaders/glsl/linker.h"

namespace glsl {

struct LinkedOperand {
  ILRegisterType type = IL_REG_TEMP;
  std::int32_t unit =
      -1;  // of a temporary: its entry in StageCode::units; -1 and no literal: only 0.0 and 1.0 are read
  std::int32_t number = 0;  // the register; of a temporary: within its unit
  std::uint32_t modifier = 0;
  std::int32_t address = -1;  // the unit whose value is added to the register number
  const Words* literal = nullptr;

  bool isTemporary() const { return unit >= 0; }
};

struct LinkedInstruction {
  std::uint32_t token = 0;
  LinkedOperand destination;
  LinkedOperand sources[3];

  std::uint32_t opcode() const { return ilOpcodeOf(token); }
  const ILFormParts& parts() const { return ilFormParts[static_cast<unsigned>(ilForm(opcode()))]; }
  std::span<LinkedOperand> read() { return {sources, parts().sources}; }
  std::span<const LinkedOperand> read() const { return {sources, parts().sources}; }
};

// A variable, or a value that the compiler made: registers that must stand in a row.
struct Unit {
  std::int32_t registers;
  bool isVariable;                     // may be read in a loop's next pass
  std::int32_t first = -1, last = -1;  // the instructions that name it
  std::int32_t base = 0;
};

struct StageCode {
  std::vector<LinkedInstruction> code;
  std::vector<Unit> units;

  LinkedOperand newTemporary(std::uint32_t modifier) {
    units.push_back({1, false});
    return {IL_REG_TEMP, static_cast<std::int32_t>(units.size()) - 1, 0, modifier};
  }
  void findUses();  // fills `first` and `last`
};

// Puts every called function in its caller's place. False: the program is too long.
bool assemble(const LinkedStage& stage, StageCode& result);
// The chip has no branches, so conditional blocks become selections between old and new values. Only without loops.
void flatten(StageCode& stage);
// Drops moves that nobody needs.
void shorten(StageCode& stage);
// Keeps each literal value once, four to a register, behind the uniforms. Returns the registers' contents.
std::vector<Words> CollapseInlineConstants(StageCode& stage, int firstRegister);
// Gives temporaries that are not needed at the same time the same registers. Returns how many there are.
std::int32_t numberTemporaries(StageCode& stage);

}  // namespace glsl
