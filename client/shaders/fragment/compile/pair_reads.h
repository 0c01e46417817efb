// Source channels that an ALU pair reads.
#pragma once

#include <algorithm>
#include <iterator>
#include <span>

#include "client/context/shaders/neutral.h"

// Number of arguments that an operation reads.
inline unsigned neutralArgumentCount(bool alpha, std::uint8_t op) {
  constexpr std::uint8_t rgb[] = {3, 2, 2, 3, 2, 2, 0, 3, 3, 1, 0}, alphas[] = {3, 0, 2, 2, 0, 3, 3, 1, 1, 1, 1, 1};
  const std::span<const std::uint8_t> counts = alpha ? std::span<const std::uint8_t>(alphas) : rgb;
  return op < counts.size() ? counts[op] : 0;
}

// Channels of a pair's sources on which its results depend.
class PairReads {
 public:
  explicit PairReads(const NeutralAlu& pair) : pair_(pair) {
    const bool rgbShows = pair.rgbWriteMask || pair.rgbOutMask;
    const bool alphaShows = pair.alphaWrite || pair.alphaOut || pair.depthOut;
    rgbUsed = rgbShows || (alphaShows && pair.alphaOp == NEUTRAL_ALPHA_DP);
    alphaUsed = alphaShows || (rgbShows && pair.rgbOp == NEUTRAL_RGB_REP);
    const std::uint8_t wanted = pair.rgbWriteMask | pair.rgbOutMask;
    const bool dot = pair.rgbOp >= NEUTRAL_RGB_DP3 && pair.rgbOp <= NEUTRAL_RGB_D2A;
    if (rgbUsed)
      for (unsigned i = 0; i < neutralArgumentCount(false, pair.rgbOp); ++i) {
        std::uint8_t channels = dot ? 7 : wanted;
        if (pair.rgbOp == NEUTRAL_RGB_D2A) channels = i == 2 ? 4 : 3;
        for (unsigned c = 0; c < 3; ++c)
          if (channels >> c & 1) add(neutralRgbArguments[pair.rgbArg[i] & 31], c);
      }
    unsigned alphaArguments = alphaUsed ? neutralArgumentCount(true, pair.alphaOp) : 0;
    if (rgbUsed && pair.rgbOp == NEUTRAL_RGB_DP4) alphaArguments = std::max(alphaArguments, 2u);
    for (unsigned i = 0; i < alphaArguments; ++i)
      if (pair.alphaArg[i] < std::size(neutralAlphaArguments)) add(neutralAlphaArguments[pair.alphaArg[i]], 0);
  }

  std::uint8_t rgb[3] = {}, alpha[3] = {};  // masks per source; bit 0 is x
  bool rgbUsed, alphaUsed;                  // the half writes something, or computes it for the other half

 private:
  void add(const NeutralArgument& argument, unsigned c) {
    const std::uint8_t channel = argument.channel[c];
    if (channel >= NEUTRAL_ZERO) return;
    if (argument.slot != neutralPresubtract) return read(argument.slot, channel);
    read(0, channel);
    if (presubReadsB(channel == NEUTRAL_W ? pair_.alphaPresub : pair_.rgbPresub)) read(1, channel);
  }
  void read(unsigned slot, std::uint8_t channel) {
    (channel == NEUTRAL_W ? alpha : rgb)[slot] |= static_cast<std::uint8_t>(1 << channel);
  }

  const NeutralAlu& pair_;
};
