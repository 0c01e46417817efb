// The registers of a display mode. A mode is first computed into such a record; only the restore routines write it to
// the chip. Registers that a mode does not set keep the console's values.
// Fields are named after the offsets of their registers; console_state.cpp has the names of the registers beside them.
#pragma once

#include <cstdint>

struct MolenModeRegs {
  std::uint32_t reg0230, reg0234, reg0238;  // with the first controller's borders
  std::uint32_t reg0420, reg0540, reg0C40, reg0094, reg0040, reg0950, reg09C0, reg0030;
  std::uint32_t reg16C4, reg00F0, reg0008, reg01A8, reg0194;  // only for the console

  // First controller.
  std::uint32_t reg0050, reg0054, reg0058;
  std::uint32_t reg0200, reg0204, reg0208, reg020C;
  std::uint32_t reg0224, reg0228, reg022C;
  std::uint32_t reg027C;

  // Second controller, and the routing of displays.
  std::uint32_t reg03F8, reg007C, reg0D14, reg0D60, reg0D68, reg0D64, reg0D6C;
  std::uint32_t reg0300, reg0304, reg0308, reg030C;
  std::uint32_t reg0324, reg0328, reg032C;

  // Flat panels.
  std::uint32_t reg0250, reg0254, reg0284, reg0288, reg02C4, reg03C4, reg028C, reg02C8, reg03C8, reg0290, reg02D0,
      reg02D4, reg02A8, reg02A4;

  // TV encoder. reg080C and reg0820 are one more than the registers of the chip.
  std::uint32_t reg088C, reg0800, pll21, tvCrtcPllWord, pll20, reg080C, tvHDisplay, reg0810, reg0818, reg0820, reg0824,
      reg0850, reg084C, reg0854, tvHDisplay8, reg083C, reg0838, reg0834, reg082C;
  std::uint32_t tvGen2Word1, tvGen2Word2, tvGen2Word3, tvGen2Word4, pll22, reg0870, reg0874, tvGen2Word5, reg0888,
      reg0804, reg0860, reg085C, reg0858, reg08AC;
  std::uint32_t tvTimingCode[111];

  // Pixel clocks. Frequencies in 10 kHz.
  std::uint32_t pllFreq, pllOutput, pllFeedbackDiv, pllPostDiv, pll03, pll07, pll09;
  std::uint32_t pll2Freq, pll2Output, pll2FeedbackDiv, pll2PostDiv, pll2B, pll2C, pll2E, pll2D;
  std::uint32_t pll08;

  std::uint32_t paletteSaved, palette1[256], palette2[256];
  std::uint32_t reg0B00;
  std::uint32_t reg0020, reg0024, reg0028;  // scratch registers of the BIOS
  std::uint32_t agpStatus, reg0F60;
};
