// Decides, before anything runs or translates it, whether a program is whole. Applications can hand over tokens of
// their own, so a stream that did not pass here may not be trusted.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

enum ILFault : int {
  IL_FAULT_NONE = 0,
  IL_FAULT_HEADER,    // not a program of this language
  IL_FAULT_FORM,      // an unknown opcode, or an instruction cut off by the end of the tokens
  IL_FAULT_END,       // no IL_END
  IL_FAULT_NESTING,   // blocks or routines that do not match
  IL_FAULT_LABEL,     // a call of a routine that does not exist, or exists twice
  IL_FAULT_UNIT,      // a texture unit above 15
  IL_FAULT_REGISTER,  // a texture coordinate above 15
  IL_FAULT_ENDLESS,   // found while running: calls without end, or more passes than any shader needs
};

// Where an instruction of flow control continues when it does not simply go on; both are token indices.
struct ILJump {
  std::uint32_t at;      // the instruction
  std::uint32_t target;  // see ilCheckProgram
};

// Returns IL_FAULT_NONE for a program that can be read and run from its first instruction to its IL_END without leaving
// the array or a block. `jumps`, when given, receives in program order:
//   IF, IFC              the start of the alternative branch, or what follows the block
//   ELSE                 what follows the block
//   LOOP                 what follows the loop
//   ENDLOOP              the first instruction of the body
//   BREAK, BREAKC        what follows the loop
//   CONTINUE, CONTINUEC  the ENDLOOP
//   CALL, CALLNZ         the first instruction of the routine
ILFault ilCheckProgram(std::span<const std::uint32_t> program, std::vector<ILJump>* jumps = nullptr);
