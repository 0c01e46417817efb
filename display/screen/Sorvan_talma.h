// With TALMA, a client drives a digital panel with its own timing and buffers.
#pragma once

#include "xf86.h"

struct TalmaTiming {
  std::uint32_t flags;        // bit 0: stereo; bit 1: the second controller keeps running
  std::uint32_t pixelFormat;  // 1: 24 bits, 2: 32 bits
  std::uint32_t pitch;        // pixels
  std::uint32_t displayOffset, rightOffset;
  std::uint8_t controlBits, stereoControlBits;
  std::uint16_t HTotal, HDisplay, HSyncStart, HSyncWidth, VTotal, VDisplay, VSyncStart, VSyncWidth;
  std::uint16_t pixelClock;  // 10 kHz
  std::uint16_t rightBorder, leftBorder, bottomBorder, topBorder;
  std::uint32_t options;  // bit 0: synchronise with the frames; bit 1: watch the client
  std::uint32_t clientMagic;
};
enum TalmaResult : std::uint32_t { TALMA_DONE = 0, TALMA_BAD_TIMING = 6, TALMA_NO_PANEL = 7 };

extern "C" std::uint32_t WEMBLINUX_AdapterTMDSTransmit(XScreen* screen, const TalmaTiming* timing);
