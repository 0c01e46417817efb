// Registers of the vertex engine: the port to its memory, and the range of the current program.
#pragma once

#include <cstdint>

enum EngineRegister : std::uint32_t {
  REG_ENGINE_INDEX = 0x2200,  // address of the next data
  REG_ENGINE_DATA = 0x2208,
  REG_CODE_CONTROL_0 = 0x22D0,  // first instruction, last one that writes the position, last one
  REG_CONSTANT_CONTROL = 0x22D4,
  REG_CODE_CONTROL_1 = 0x22D8,  // last instruction that reads an input
  REG_FLOW_KINDS = 0x22DC,
};

constexpr std::uint32_t codeControl0(std::uint32_t first, std::uint32_t position, std::uint32_t last) {
  return (first & 0x3FF) | (position & 0x3FF) << 10 | (last & 0x3FF) << 20;
}
