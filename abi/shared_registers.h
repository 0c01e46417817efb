// Registers outside of the 2D and 3D engines that both drivers access, by byte offset.
#pragma once

#include <cstdint>

enum SharedRegister : std::uint32_t {
  regHostPath = 0x130,
  regMemoryIndex = 0x1F8,  // of the memory controller's own registers
  regMemoryData = 0x1FC,
  regRightOffset = 0x220,     // start of the right eye's picture
  regDisplayOffset1 = 0x224,  // start of the picture on each controller
  regDisplayOffset2 = 0x324,
  regDisplayLayout1 = 0x228,  // tiling, stereo
  regDisplayLayout2 = 0x328,
  regRingReadIndex = 0x710,
  regRingWriteIndex = 0x714,
  regCommandStatus = 0x7C0,
  regSurfaceControl = 0xB00,
  regEngineStatus = 0xE40,
  regCompletedLow = 0x15E0,  // first of 6 scratch registers: the stamps and two spare ones
  regCompletedHigh = 0x15E4,
  regConsumedLow = 0x15E8,
  regConsumedHigh = 0x15EC,
};
