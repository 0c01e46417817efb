// A program of the shader language as a list of instructions, and the steps that take its flow control away.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "client/shaders/il/tokens.h"

struct ILMPProgram {
  std::uint32_t kind = 0;  // second header token
  std::vector<ILInstruction> instructions;
};

// No step makes more instructions than a program may have tokens.
inline constexpr std::size_t ilmpTokenLimit = 16384;

// Only instructions that can be taken apart: each reads and writes single registers, with numbers known in advance.
std::optional<ILMPProgram> ilmpParse(std::span<const std::uint32_t> tokens);
// Calls, loops and breaks become straight code and conditional blocks.
std::optional<ILMPProgram> ConvertToLinearProgram(const ILMPProgram& program);
// Conditional blocks always run, and what they change is chosen afterwards.
std::optional<ILMPProgram> EliminateIF(const ILMPProgram& program);
// Numbers the temporaries anew, as few as it takes, and writes the tokens.
std::optional<std::vector<std::uint32_t>> OutputLinear(ILMPProgram program);

// Components of its register, x in bit 0, that the instruction writes, or that one of its sources reads.
std::uint32_t ilmpWriteMask(const ILInstruction& instruction);
std::uint32_t ilmpReadMask(const ILInstruction& instruction, unsigned source);
