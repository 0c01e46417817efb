// Differences between the two formats of program images, except the fields within their words.
#pragma once

#include "client/context/chip/register_fields.h"
#include "client/shaders/fragment/microcode/microcode_image.h"

struct ImageLevel {
  std::uint32_t firstPair, pairs, firstTexture, textures;
  bool writesColour, writesDepth;
};

// `pairBits`: bits of a pair's index. Texture instructions have one bit less, inputs two.
template <class ImageWords, class InterpolatorWords, class MicrocodeWords, unsigned pairBits>
struct ImageFormat {
  using Words = ImageWords;
  using Inputs = InterpolatorWords;
  using Image = MicrocodeWords;
  static constexpr std::uint32_t levels = sizeof(Image::level) / 4, pairs = 1u << pairBits, textures = pairs / 2;
  static constexpr std::uint32_t inputMask = pairs / 4 - 1;  // input count in the control word
  static constexpr unsigned textureBits = pairBits - 1, colourBit = 2 * (pairBits + textureBits);

  static std::uint32_t inputCount(const Inputs& inputs) { return (inputs.control & inputMask) + 1; }
  static std::uint32_t levelCount(const Image& image) { return programLevels(image.configuration); }

  // `index`: 0 is the first level in use, the only one that can do without texture instructions.
  static ImageLevel levelOf(const Image& image, std::uint32_t index) {
    std::uint32_t word = image.level[levels - levelCount(image) + index];
    const auto take = [&word](unsigned bits) {
      const std::uint32_t value = word & ((1u << bits) - 1);
      word >>= bits;
      return value;
    };
    ImageLevel level;
    level.firstPair = take(pairBits);
    level.pairs = take(pairBits) + 1;
    level.firstTexture = take(textureBits);
    level.textures = take(textureBits) + 1;
    if (!index && !(image.configuration & PROGRAM_FIRST_SAMPLES)) level.textures = 0;
    level.writesColour = take(1);
    level.writesDepth = take(1);
    return level;
  }
  // A level without pairs, or without texture instructions, is encoded like one with a single idle instruction.
  static std::uint32_t levelWord(const ImageLevel& level) {
    const std::uint32_t pairsBehindFirst = level.pairs ? level.pairs - 1 : 0;
    const std::uint32_t texturesBehindFirst = level.textures ? level.textures - 1 : 0;
    return level.firstPair | pairsBehindFirst << pairBits | level.firstTexture << 2 * pairBits |
           texturesBehindFirst << (2 * pairBits + textureBits) | (level.writesColour ? 1u << colourBit : 0) |
           (level.writesDepth ? 2u << colourBit : 0);
  }

  static bool isWhole(const Image& image) {
    if (levelCount(image) > levels) return false;
    for (std::uint32_t i = 0; i < levelCount(image); ++i) {
      const ImageLevel level = levelOf(image, i);
      if (level.firstPair + level.pairs > pairs || level.firstTexture + level.textures > textures) return false;
    }
    return true;
  }
};
using TavikFormat = ImageFormat<TavikWords, InterpolatorBlock, TavikMicrocodeImage, 6>;
using ExtendedFormat = ImageFormat<ExtendedWords, ExtendedInterpolatorBlock, ExtendedMicrocodeImage, 7>;
