// Shader programs as lists of instructions that can be taken apart: branches, loops and calls are turned into straight
// code, which is all that the fragment translator takes, and long programs are cut into passes.
#pragma once

#include <cstdint>

extern "C" {
// A new program without flow control, released with free(), or null. `tokens` must be a whole program.
std::uint32_t* MPLineariseILStream(const std::uint32_t* tokens, std::uint32_t* count);
}

// Key arrays say what a pass's constants, samplers and interpolators are, in the order of their numbers.
struct MPPassInfo {
  std::int32_t constantCount;
  std::uint32_t* constants;
  std::int32_t samplerCount;
  std::uint32_t* samplers;
  std::int32_t interpolatorCount;
  std::uint32_t* interpolators;
  std::int32_t outputBuffer;  // -1: the last pass
  std::uint32_t* tokens;
  std::int32_t tokenCount;
};

struct MPPassList {
  std::int32_t passCount;
  MPPassInfo* passes;
  std::int32_t bufferCount;
  std::int32_t* buffers;
};

using MPValidateShaderFn = unsigned (*)(void** user, unsigned* tokens, unsigned count);  // 0: the chip can run it

extern "C" {
// Null when no way was found to cut the program. Keys of constants are 0x10000 and the program's own number; of
// samplers its own number, or 0x80000000 and the buffer that an earlier pass has written; of interpolators 0xF0000 and
// its own number. 0x80000000 alone is the scale from positions to buffer coordinates, or the position itself.
MPPassList* MPMultipassILStream(const std::uint32_t* tokens, MPValidateShaderFn validate, void** user);
void MPFreePassInstructions(MPPassList* list);
}
