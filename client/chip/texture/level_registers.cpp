// Register values of each level, by texel format.
#include <algorithm>

#include "client/chip/texture/level_memory.h"
#include "client/chip/texture_chip_state.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/context.h"
#include "client/context/entry/draw_buf.h"
#include "client/entry/memory/managed_surface.h"

namespace {

enum LevelFlags : std::uint8_t {
  UNFILTERED = 0x1,  // only nearest filtering
  PARTITION = 0x2,   // texels so large that units should not share the cache
  BLOCKS = 0x4,
  SIGNED = 0x8,
};

// Source of each channel, a digit for alpha, red, green and blue: a stored component, 4 for 0 or 5 for 1.
struct TexelCode {
  TexelFormatId id;
  std::uint8_t code;
  std::uint16_t channels;
  std::uint8_t flags;
};
constexpr TexelCode texelCodes[] = {
    {TEXEL_L8, 0, 0x5000},
    {TEXEL_A8, 0, 0x0444},
    {TEXEL_I8, 0, 0x0000},
    {TEXEL_LA8, 3, 0x1000},
    {TEXEL_RGB565, 6, 0x5210},
    {TEXEL_ARGB4444, 10, 0x3210},
    {TEXEL_ARGB1555, 11, 0x3210},
    {TEXEL_BGRA8, 12, 0x3210},
    {TEXEL_BGRX8, 12, 0x5210},
    {TEXEL_RGBA8, 12, 0x3012},
    {TEXEL_RGBX8, 12, 0x5012},
    {TEXEL_DXT1, 15, 0x3210, BLOCKS},
    {TEXEL_DXT3, 16, 0x3210, BLOCKS},
    {TEXEL_DXT5, 17, 0x3210, BLOCKS},
    {TEXEL_NOLT, 31, 0x0111},
    {TEXEL_DUDV8, 3, 0x4014, SIGNED},
    {TEXEL_Z32, 4, 0x1111},
    {TEXEL_Z16, 1, 0x0000},
    {TEXEL_BGRA32F, 29, 0x3210, UNFILTERED | PARTITION},
    {TEXEL_BGRX32F, 29, 0x3210, UNFILTERED | PARTITION},
    {TEXEL_RGBA32F, 29, 0x3012, UNFILTERED | PARTITION},
    {TEXEL_RGBX32F, 29, 0x3012, UNFILTERED | PARTITION},
    {TEXEL_L32F, 27, 0x5000, UNFILTERED},
    {TEXEL_A32F, 27, 0x0444, UNFILTERED},
    {TEXEL_I32F, 27, 0x0000, UNFILTERED},
    {TEXEL_LA32F, 28, 0x1000, UNFILTERED},
    {TEXEL_BGRA16, 14, 0x3210},
    {TEXEL_BGRX16, 14, 0x3210},
    {TEXEL_RGBA16, 14, 0x3012},
    {TEXEL_RGBX16, 14, 0x3012},
    {TEXEL_L16, 1, 0x5000},
    {TEXEL_A16, 1, 0x0444},
    {TEXEL_I16, 1, 0x0000},
    {TEXEL_LA16, 4, 0x1000},
    {TEXEL_BGRA16F, 26, 0x3210, UNFILTERED},
    {TEXEL_BGRX16F, 26, 0x3210, UNFILTERED},
    {TEXEL_RGBA16F, 26, 0x3012, UNFILTERED},
    {TEXEL_RGBX16F, 26, 0x3012, UNFILTERED},
    {TEXEL_L16F, 24, 0x5000, UNFILTERED},
    {TEXEL_A16F, 24, 0x0444, UNFILTERED},
    {TEXEL_I16F, 24, 0x0000, UNFILTERED},
    {TEXEL_LA16F, 25, 0x1000, UNFILTERED},
    {TEXEL_ARGB2101010, 13, 0x3210},
    {TEXEL_R16F, 24, 0x5044, UNFILTERED},
    {TEXEL_R32F, 27, 0x5044, UNFILTERED},
    {TEXEL_RG16F, 25, 0x5014, UNFILTERED},
    {TEXEL_RG32F, 28, 0x5014, UNFILTERED},
};

constexpr std::uint32_t filterOfBlocks = 1u << 21, filterBit30 = 1u << 30;
constexpr std::uint32_t signedComponents = 0x1E0, slices = 1u << 25, cube = 1u << 26;

std::uint32_t channelWord(std::uint16_t channels) {
  std::uint32_t word = 0;
  for (int i = 0; i < 4; ++i) word |= std::uint32_t(channels >> (12 - 4 * i) & 7) << (9 + 3 * i);
  return word;
}

bool isCube(const TextureObject* texture) { return texture->faceCount > 1; }

std::uint32_t microMode(const ChipOptions& options, const TextureLevel& level) {
  if (!options.microTiling || level.texelBytes == 16) return 0;
  return level.texelBytes == 2 && level.width == level.height ? LEVEL_SQUARE : LEVEL_MICRO;
}

std::uint32_t macroMode(const ChipOptions& options, const TextureLevel& level, std::uint32_t micro) {
  if (!options.macroTiling) return 0;
  LevelSize tile{};
  if (level.compressed && micro != LEVEL_SQUARE) {
    const bool dxt1 = level.format->id == TEXEL_DXT1;
    tile = micro ? LevelSize{8, dxt1 ? 8 : 4} : LevelSize{16, 4};
  } else {
    __TavikGetMinTextureDims(levelTileFlags(micro), std::uint32_t(std::max(level.texelBytes, 1)), &tile.width,
                             &tile.height);
  }
  return reachesMacroTile({level.width, level.height}, tile) ? std::uint32_t{LEVEL_MACRO} : 0;
}

void setTexelCode(ContextRecord* ctx, TextureChipState& chip, const TextureLevel& level, std::uint32_t& format) {
  const auto* row = std::find_if(std::begin(texelCodes), std::end(texelCodes),
                                 [&](const TexelCode& code) { return code.id == level.format->id; });
  if (row == std::end(texelCodes)) return;
  constexpr std::uint32_t codeAndChannels = 0x1FFE1F;
  // Formats with blocks or spare bits, and borders, may contain alpha; textures without alpha must ignore it.
  const int channels = level.baseFormat == GL_RGB ? 0x5000 | (row->channels & 0xFFF) : row->channels;
  format = (format & ~codeAndChannels) | row->code | channelWord(static_cast<std::uint16_t>(channels));
  if (row->flags & SIGNED) format |= signedComponents;
  if (row->flags & BLOCKS) chip.filter1 |= filterOfBlocks;
  chip.noFiltering = bool(row->flags & UNFILTERED);
  chip.needsCachePartition = bool(row->flags & PARTITION);
  if (chip.needsCachePartition && !ctx->chipContext.options.noFloatPartitioning)
    ctx->chipContext.texCachePartitioning = ctx->options.texCachePartitioning;
}

constexpr std::uint32_t levelCountShift = 26, levelCountBits = 0xFu << levelCountShift;

void setLevelOffset(TextureObject* texture, int index, std::uint32_t address) {
  TextureChipState& chip = *texture->chip;
  chip.levelOffset[index] = (chip.levelOffset[index] & LEVEL_FLAG_BITS) | (address & ~LEVEL_FLAG_BITS);
  if (index == texture->parameters.clampedBaseLevel) chip.offset = chip.levelOffset[index];
}

}  // namespace

extern "C" {

void __TavikInitMipMap(ContextRecord* ctx, TextureObject* texture, TextureLevel* level) {
  TextureChipState& chip = *texture->chip;
  const ChipOptions& options = ctx->chipContext.options;
  const int index = levelIndex(texture, level);
  chip.levelFormat2[index] = 0;
  chip.levelFormat0[index] = std::uint32_t(level->width - 1) | std::uint32_t(level->height - 1) << 11 |
                             std::uint32_t(level->depthLog2 & 15) << 22;
  chip.filter1 = (chip.filter1 & ~(filterOfBlocks | filterBit30)) | (options.filterBit30 ? filterBit30 : 0);
  std::uint32_t& format = chip.levelFormat1[index];
  format &= ~(signedComponents | slices | cube);
  chip.needsCachePartition = chip.noFiltering = false;
  setTexelCode(ctx, chip, *level, format);
  format |= isCube(texture) ? cube : texture->dimension == 3 ? slices : 0;
  const std::uint32_t micro = microMode(options, *level);
  chip.levelOffset[index] = micro | macroMode(options, *level, micro);
  if (index == texture->parameters.clampedBaseLevel) __TavikUpdateMipLevels(texture);

  const TexParameters& parameters = texture->parameters;
  __TavikUpdateBorderColor(ctx, texture, parameters.borderColorPacked);
  __TavikUpdateMagFilter(ctx, texture, parameters.magFilter);
  __TavikUpdateMinFilter(ctx, texture, parameters.minFilter);
}

void __TavikUpdateMipLevels(TextureObject* texture) {
  TextureChipState& chip = *texture->chip;
  int base = texture->parameters.clampedBaseLevel;
  int top = std::min(texture->levelCount - 1, texture->parameters.maxLevel);
  if (top < base) base = top = 0;
  // The maximum level of detail limits the levels that the chip gets.
  if (const float maximum = texture->parameters.maxLod; maximum >= 0 && maximum < float(top - base))
    top = base + int(maximum);
  std::uint32_t& size = chip.levelFormat0[base];
  size = (size & ~levelCountBits) | std::uint32_t(top - base) << levelCountShift;
  chip.format0 = size;
  chip.format1 = chip.levelFormat1[base];
  chip.format2 = chip.levelFormat2[base];
  chip.offset = chip.levelOffset[base];
}

void __TavikUpdateMipOffset(TextureObject* texture, TextureLevel* level) {
  setLevelOffset(texture, levelIndex(texture, level), level->chipAddress);
}

void __TavikRecoverTexObject(TextureObject* texture) {
  const int base = texture->parameters.clampedBaseLevel;
  TextureLevel& level = texture->faces[isCube(texture) ? 1 : 0][base];
  const SurfaceAddresses place = texture->surface ? tnxX11SurfaceAddresses(texture->surface) : SurfaceAddresses{};
  level.cpuAddress = place.cpu;
  level.chipAddress = place.gpu;
  setLevelOffset(texture, base, place.gpu);
}

void __TavikUpdateTilingFromFlags(TextureObject* texture, std::uint32_t flags) {
  TextureChipState& chip = *texture->chip;
  const std::uint32_t tiling =
      (flags & TILE_MACRO ? std::uint32_t{LEVEL_MACRO} : 0) | (flags & TILE_MICRO          ? std::uint32_t{LEVEL_MICRO}
                                                               : flags & TILE_MICRO_SQUARE ? std::uint32_t{LEVEL_SQUARE}
                                                                                           : 0);
  for (std::uint32_t& offset : chip.levelOffset) offset = (offset & ~LEVEL_FLAG_BITS) | tiling;
  chip.offset = chip.levelOffset[0];
}

void __TavikCopyTexParams(TextureObject* destination, TextureObject* source) {
  destination->chip->filter0 = source->chip->filter0;
  destination->chip->filter1 = source->chip->filter1;
  destination->chip->borderColor = source->chip->borderColor;
}

// The chip computes the addresses of faces itself.
void __TavikUpdateCubicFaces(TextureObject*) {}
void __TavikUpdateCubicOffset(TextureObject*) {}
}
