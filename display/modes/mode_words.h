// Tables of registers and their fields in the record of a mode, to read or write them in a loop.
#pragma once

#include "display/display_registers.h"
#include "display/modes/mode_regs.h"

struct ModeWord {
  std::uint32_t offset;  // offset of a register, or number of a PLL register
  std::uint32_t MolenModeRegs::*field;
};

template <std::size_t count>
void readWords(const ScreenRegisters& io, MolenModeRegs& regs, const ModeWord (&words)[count]) {
  for (const ModeWord& word : words) regs.*word.field = io.read(word.offset);
}
template <std::size_t count>
void readPlls(const ScreenRegisters& io, MolenModeRegs& regs, const ModeWord (&words)[count]) {
  for (const ModeWord& word : words) regs.*word.field = io.pll(word.offset);
}
template <std::size_t count>
void writeWords(const ScreenRegisters& io, const MolenModeRegs& regs, const ModeWord (&words)[count]) {
  for (const ModeWord& word : words) io.write(word.offset, regs.*word.field);
}
