// Converts a fragment program from the extended microcode format to the normal one.
#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "client/shaders/fragment/microcode/image_format.h"

namespace {

constexpr std::uint32_t textureFlagBit = 13;  // after the register bits; unknown meaning

// Can the format encode this temporary or constant?
bool fits(std::uint16_t reg) { return (reg & ~neutralConstant) < TavikWords::registers; }

bool fits(const NeutralAlu& p) {
  return fits(p.rgbDst) && fits(p.alphaDst) && std::ranges::all_of(p.rgbSrc, [](std::uint16_t r) { return fits(r); }) &&
         std::ranges::all_of(p.alphaSrc, [](std::uint16_t r) { return fits(r); });
}

}  // namespace

std::uint32_t tavikPSOptExpPack(const ExtendedInterpolatorBlock* inputs, const ExtendedMicrocodeImage* image,
                                InterpolatorBlock* tavikInputs, TavikMicrocodeImage* tavikImage) {
  const std::uint32_t inputCount = ExtendedFormat::inputCount(*inputs), levels = ExtendedFormat::levelCount(*image);
  if (inputCount > std::size(tavikInputs->word)) return PSOPT_PACK_INPUTS;
  if ((image->size & 63) >= TavikWords::registers) return PSOPT_PACK_REGISTERS;
  if (levels > TavikFormat::levels) return PSOPT_PACK_LEVELS;

  InterpolatorBlock newInputs = {.control = (inputCount - 1) | (inputs->control >> 5 & 15) << 4, .word = {}};
  for (std::uint32_t i = 0; i < inputCount; ++i) {
    const NeutralInput input = ExtendedWords::readInput(inputs->word[i]);
    if ((input.routeTexEnable && !fits(input.routeTexDest)) || (input.routeColorMode && !fits(input.routeColorDest)))
      return PSOPT_PACK_REGISTERS;
    newInputs.word[i] = static_cast<std::uint32_t>(packFields(TavikWords::input, input));
  }

  TavikMicrocodeImage packed = {.configuration = image->configuration, .size = image->size & 63};
  std::uint32_t pairs = 0, textures = 0;
  for (std::uint32_t i = 0; i < levels; ++i) {
    const ImageLevel level = ExtendedFormat::levelOf(*image, i);
    pairs = std::max(pairs, level.firstPair + level.pairs);
    if (level.textures) textures = std::max(textures, level.firstTexture + level.textures);
    if (pairs > TavikFormat::pairs) return PSOPT_PACK_PAIRS;
    if (textures > TavikFormat::textures) return PSOPT_PACK_TEXTURES;
    packed.level[TavikFormat::levels - levels + i] = TavikFormat::levelWord(level);
  }
  for (std::uint32_t i = 0; i < textures; ++i) {
    const NeutralTexture tex = ExtendedWords::readTexture(image->texture[i]);
    if (!fits(tex.texCoord) || !fits(tex.texDst)) return PSOPT_PACK_REGISTERS;
    const std::uint32_t flag = image->texture[i] >> (textureFlagBit + 6) & 1;
    packed.texture[i] = static_cast<std::uint32_t>(packFields(TavikWords::texture, tex)) | flag << (textureFlagBit + 5);
  }
  for (std::uint32_t i = 0; i < pairs; ++i) {
    const NeutralAlu pair = ExtendedWords::readPair(*image, i);
    if (!fits(pair)) return PSOPT_PACK_REGISTERS;
    TavikWords::writePair(packed, i, pair);
    packed.alphaAddress[i] |= static_cast<std::uint32_t>(image->alphaAddress[i] >> 32 & 15) << 28;
  }
  *tavikInputs = newInputs;
  *tavikImage = packed;
  return 0;
}
