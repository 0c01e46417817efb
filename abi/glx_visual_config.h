// A visual, as the X server and the GL library describe it: 29 dwords on every machine.
#pragma once

#include <cstdint>

enum GlxVisualFlags : std::uint32_t {
  glxVisualRgba = 1,
  glxVisualFloat = 2,
  glxVisualPbuffer = 4,
  glxVisualMultisampled = 8,  // the sample count is in bits 4 to 7
  glxVisualRefused = 0x100,   // set by the client driver in the GL library's list: no windows with this visual
};
constexpr int glxVisualSamplesShift = 4;

struct GlxVisualConfig {
  std::uint32_t visualId;
  std::int32_t visualClass;
  std::uint32_t flags;  // the low byte: GlxVisualFlags
  std::int32_t redSize, greenSize, blueSize, alphaSize;
  std::uint32_t redMask, greenMask, blueMask, alphaMask;
  std::int32_t accumRedSize, accumGreenSize, accumBlueSize, accumAlphaSize;
  std::int32_t doubleBuffer;
  std::int32_t stereo;
  std::int32_t bufferSize;
  std::int32_t depthSize;
  std::int32_t stencilSize;
  std::int32_t auxBuffers;
  std::int32_t level;
  std::int32_t visualRating;
  std::int32_t transparentPixel;
  std::int32_t transparentRed, transparentGreen, transparentBlue, transparentAlpha;
  std::int32_t transparentIndex;
};
