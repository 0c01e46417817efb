// The dividers of a pixel PLL.
#pragma once

#include <cstdint>
#include <span>

struct PllParameters;

struct PostDivider {
  std::uint32_t divider, code;
};
extern const std::span<const PostDivider> firstPostDividers, secondPostDividers, panelPostDividers;

struct PixelClock {
  std::uint32_t frequency, output;  // 10 kHz
  std::uint32_t feedback, postDivider, code;
  std::uint32_t dividerWord() const { return feedback | code << 16; }
};
PixelClock findPixelClock(int kilohertz, std::span<const PostDivider> table, const PllParameters& pll);
