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
