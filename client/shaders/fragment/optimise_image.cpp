// The optimiser for programs that are in the words of the first generation already.
#include <algorithm>
#include <iterator>

#include "client/shaders/fragment/psopt.h"

namespace {

// Runs an image through the neutral optimiser and reports what the image contains.
// tavikPixelShaderOptimizer calls optimise, which unpacks the words into a neutral program,
// optimises it and packs the result into a new image; describe then counts instructions and
// texture units. isWhole has to accept an image before its levels may index the arrays, and both
// paths ask it first. The caller's inputs and image are replaced only when all steps have
// succeeded.
struct Level {
  std::uint32_t firstPair, pairs, firstTexture, textures;
};

// The last level is always the image's fourth; the first one may do without textures.
std::uint32_t levelCount(const TavikMicrocodeImage& image) { return (image.configuration & 7) + 1; }
// Needs a levelCount of at most 4, or the index can wrap. With two levels, index 0 and 1 read
// entries 2 and 3. Counts are stored less one, so a field of 0 means one pair.
Level levelOf(const TavikMicrocodeImage& image, std::uint32_t index) {
  const std::uint32_t word = image.level[4 - levelCount(image) + index];
  const bool textures = index || image.configuration & 8;
  return {word & 63, (word >> 6 & 63) + 1, word >> 12 & 31, textures ? (word >> 17 & 31) + 1 : 0};
}

bool isWhole(const TavikMicrocodeImage& image) {
  if (levelCount(image) > 4) return false;
  for (std::uint32_t i = 0; i < levelCount(image); ++i) {
    const Level level = levelOf(image, i);
    // The fields allow a start of 63 with 64 pairs, so the sum has to be checked against the
    // array.
    if (level.firstPair + level.pairs > std::size(image.rgb)) return false;
    if (level.firstTexture + level.textures > std::size(image.texture)) return false;
  }
  return true;
}

PSOptImageInfo describe(const InterpolatorBlock& inputs, const TavikMicrocodeImage& image) {
  PSOptImageInfo info = {.levels = levelCount(image), .inputs = inputs.count()};
  if (!isWhole(image)) return info;
  for (std::uint32_t i = 0; i < info.levels; ++i) {
    const Level level = levelOf(image, i);
    info.textures += level.textures;
    info.pairs += level.pairs;
    for (std::uint32_t t = 0; t < level.textures; ++t) {
      // The unit is the four-bit field at bit 11, where TavikWords has texUnit.
      const std::uint32_t unit = image.texture[level.firstTexture + t] >> 11 & 15;
      if (std::find(info.unit, info.unit + info.units, unit) == info.unit + info.units) info.unit[info.units++] = unit;
    }
  }
  return info;
}

// The record refers to the image's instruction arrays but holds its own copies of configuration,
// size and levels, so the image must outlive it.
TavikMicrocodeRecord recordOf(TavikMicrocodeImage& image) {
  TavikMicrocodeRecord code = {.configuration = image.configuration,
                               .size = image.size,
                               .texture = image.texture,
                               .rgbAddress = image.rgbAddress,
                               .alphaAddress = image.alphaAddress,
                               .rgb = image.rgb,
                               .alpha = image.alpha};
  std::copy_n(image.level, 4, code.level);
  return code;
}

std::uint32_t optimise(std::uint32_t flags, InterpolatorBlock& inputs, TavikMicrocodeImage& image,
                       const KnownConstants* constants, PSOptContext* context) {
  if (!context || context->magic != psOptMagic) return PSOPT_BAD_ARGUMENT;
  if (!isWhole(image)) return PSOPT_BAD_PROGRAM;
  const TavikMicrocodeRecord code = recordOf(image);
  NeutralInstruction *program = nullptr, *result = nullptr;
  std::uint32_t error = tavikPSOptUnpacker(&inputs, &code, &program, context);
  if (!error) error = tavikPSOptOptimizer(flags, program, &result, constants, &tavikLimits, context);
  if (program) context->freeHook(program);
  InterpolatorBlock newInputs = {};
  TavikMicrocodeImage newImage = {};
  TavikMicrocodeRecord newCode = recordOf(newImage);
  if (!error) error = tavikPSOptTavikPacker(result, &newInputs, &newCode);
  if (result) context->freeHook(result);
  if (error) return error;
  // The instruction arrays of newCode are those of newImage already; only the values that the
  // record holds as copies have to be carried over.
  newImage.configuration = newCode.configuration;
  newImage.size = newCode.size;
  std::copy_n(newCode.level, 4, newImage.level);
  inputs = newInputs;
  image = newImage;
  return 0;
}

}  // namespace

std::uint32_t tavikPixelShaderOptimizer(std::uint32_t flags, InterpolatorBlock* inputs, TavikMicrocodeImage* image,
                                        const KnownConstants* constants, PSOptContext* context, PSOptImageInfo* info) {
  // With flags of 0 nothing is optimised and context is not looked at. After an error, info
  // describes the unchanged image.
  const std::uint32_t error = flags ? optimise(flags, *inputs, *image, constants, context) : 0;
  *info = describe(*inputs, *image);
  return error;
}
