// Register words that say where a buffer lies and how. State, submission and swap work them out, each for the buffers
// of its moment.
#pragma once

#include "client/context/context.h"
#include "client/context/entry/drawable.h"

// By PixelFormat: the code of the colour pipe, and the form in which a program's output goes there.
struct TargetFormat {
  std::uint8_t color;  // 15: no colour buffer can have it
  std::uint8_t output;
};
extern const TargetFormat targetFormats[38];

// A missing buffer gives 0 throughout.
std::uint32_t surfaceOffset(const GLDrawable& drawable, const DrawBuf* buffer);
std::uint32_t colorPitch(const GLDrawable& drawable, const DrawBuf* buffer);
std::uint32_t colorFormatAndPitch(const GLDrawable& drawable, const DrawBuf* buffer);  // of the first target
std::uint32_t depthPitch(const DrawBuf* buffer);
MemoryMappingParams colorMapping(const DrawBuf* buffer);
MemoryMappingParams depthMapping(const DrawBuf* buffer);
std::uint32_t hiZOffset(const DrawBuf* buffer, std::uint32_t area, bool halved);

constexpr std::uint32_t colorPitchBits = 0x3FFE, depthPitchBits = 0x3FFC;
