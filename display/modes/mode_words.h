// Registers by their fields in the record of a display mode, read or written one after the other.
#pragma once

#include "display/modes/mode_regs.h"
#include "display/registers.h"

struct ModeWord {
  std::uint32_t offset;  // of a register, or a PLL register's number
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
