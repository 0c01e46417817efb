// Registers of the vertex engine: the port to its memory, and the range and flow control of the current program.
#pragma once

#include <cstdint>

enum EngineRegister : std::uint32_t {
  REG_ENGINE_INDEX = 0x2200,  // address of the next data
  REG_ENGINE_DATA = 0x2208,
  REG_FLOW_RECORDS = 0x2230,      // 16 words: instructions at which the program jumps, loops or calls
  REG_LOOP_RECORDS = 0x2290,      // 16 words: first value and step of the loop counters
  REG_CODE_CONTROL_0 = 0x22D0,    // first instruction, last one that writes the position, last one
  REG_CONSTANT_CONTROL = 0x22D4,  // first constant, and their number
  REG_CODE_CONTROL_1 = 0x22D8,    // last instruction that reads an input
  REG_FLOW_KINDS = 0x22DC,        // two bits for each jump, loop or call; 0: none
};

constexpr std::uint32_t INSTRUCTION_INDEX = 0x3FF;
constexpr std::uint32_t CODE_CONTROL_0_BITS = 0x3FFFFFFF;
constexpr std::uint32_t codeControl0(std::uint32_t first, std::uint32_t position, std::uint32_t last) {
  return (first & INSTRUCTION_INDEX) | (position & INSTRUCTION_INDEX) << 10 | (last & INSTRUCTION_INDEX) << 20;
}
constexpr std::uint32_t firstInstruction(std::uint32_t control0) { return control0 & INSTRUCTION_INDEX; }
constexpr std::uint32_t positionInstruction(std::uint32_t control0) { return control0 >> 10 & INSTRUCTION_INDEX; }
constexpr std::uint32_t lastInstruction(std::uint32_t control0) { return control0 >> 20 & INSTRUCTION_INDEX; }

constexpr std::uint32_t FIRST_CONSTANT = 0xFF;
constexpr std::uint32_t CONSTANT_COUNT = 0xFF0000;  // 0: 256
constexpr std::uint32_t constantCount(std::uint32_t count) { return (count & 0xFF) << 16; }
