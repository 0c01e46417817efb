// Registers of the command ring, by byte offset.
#pragma once

#include <cstdint>

enum RingRegister : std::uint32_t {
  regHostPath = 0x130,
  regRingReadIndex = 0x710,
  regRingWriteIndex = 0x714,
  regEngineStatus = 0xE40,
  regCompletedLow = 0x15E0,  // first of 6 scratch registers: the stamps and two spare ones
  regCompletedHigh = 0x15E4,
  regConsumedLow = 0x15E8,
  regConsumedHigh = 0x15EC,
};
