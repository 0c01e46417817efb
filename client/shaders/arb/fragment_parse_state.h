// State of the fragment program parser. Registers are allocated after the whole text has been parsed.
#pragma once

#include <bitset>
#include <deque>
#include <unordered_map>

#include "client/shaders/arb/fragment_lexer.h"

struct ParseSymbol {
  ProgramBinding binding{};
  std::uint32_t arraySize = 0;             // 0: a single value, in `binding`
  std::vector<ProgramBinding> elements{};  // of an array
};

struct ParseOperand {
  ParseSymbol* symbol = nullptr;
  std::uint32_t swizzle[4] = {0, 1, 2, 3};
  bool negate = false;
  std::uint32_t arrayIndex = 0;
};

struct ParseInstruction {
  std::uint32_t opcode = 0;
  ParseSymbol* destination = nullptr;
  std::uint32_t writeMask = 0;
  ParseOperand source[3];
  std::uint32_t unit = 0, target = FP_TARGET_NONE;  // of texture instructions
};

struct FragmentParseState {
  const ArbProgramLimits& program;
  const Limits& limits;
  std::bitset<fragmentOptionCount> options{};
  std::deque<ParseSymbol> variables{}, anonymous{};            // `anonymous`: bindings written in instructions
  std::unordered_map<std::string_view, ParseSymbol*> names{};  // of variables and aliases
  std::vector<ParseInstruction> instructions{};
  std::uint32_t aluCount = 0, texCount = 0;
  std::vector<std::array<float, 4>> constants{};
};

// Allocates registers, checks the limits and fills `parsed`. Throws ParseError.
void __glFPFinishProgram(FragmentParseState& state, ParsedFragmentProgram& parsed);
