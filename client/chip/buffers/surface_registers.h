// Register values for a buffer's address, pitch and layout. Validation, submission and swap compute them, each for the
// buffers that are current then.
#pragma once

#include "client/context/context.h"
#include "client/context/entry/drawable.h"

// Indexed by PixelFormat: the code for the colour pipe, and the format in which it gets a program's output.
struct TargetFormat {
  std::uint8_t color;  // 15: impossible for a colour buffer
  std::uint8_t output;
};
extern const TargetFormat targetFormats[38];

// Without a buffer, all return 0.
std::uint32_t surfaceOffset(const GLDrawable& drawable, const DrawBuf* buffer);
std::uint32_t colorPitch(const GLDrawable& drawable, const DrawBuf* buffer);
std::uint32_t colorFormatAndPitch(const GLDrawable& drawable, const DrawBuf* buffer);  // of the first target
std::uint32_t depthPitch(const DrawBuf* buffer);
MemoryMappingParams colorMapping(const DrawBuf* buffer);
MemoryMappingParams depthMapping(const DrawBuf* buffer);
std::uint32_t hiZOffset(const DrawBuf* buffer, std::uint32_t area, bool halved);

constexpr std::uint32_t colorPitchBits = 0x3FFE, depthPitchBits = 0x3FFC;
