// Registers for sampling: filters, wrap modes, border colour and level-of-detail bias.
#include "client/chip/texture/sampling.h"

#include <algorithm>
#include <bit>

#include "client/chip/texture_chip_state.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/chip/register_fields.h"
#include "client/context/context.h"
#include "client/context/entry/device.h"
#include "client/context/texture/texel_format.h"
#include "client/swrast/color_formats.h"

namespace {

void setField(std::uint32_t& word, std::uint32_t field, std::uint32_t value) {
  word = (word & ~field) | packField(field, value);
}

struct GLFilter {
  FilterCode code, mip;
};
GLFilter readMinFilter(GLenum filter) {
  switch (filter) {
    case GL_LINEAR:
      return {FILTER_LINEAR, FILTER_BASE_LEVEL};
    case GL_NEAREST_MIPMAP_NEAREST:
      return {FILTER_NEAREST, FILTER_NEAREST};
    case GL_LINEAR_MIPMAP_NEAREST:
      return {FILTER_LINEAR, FILTER_NEAREST};
    case GL_NEAREST_MIPMAP_LINEAR:
      return {FILTER_NEAREST, FILTER_LINEAR};
    case GL_LINEAR_MIPMAP_LINEAR:
      return {FILTER_LINEAR, FILTER_LINEAR};
    default:
      return {FILTER_NEAREST, FILTER_BASE_LEVEL};
  }
}

bool isNearestLike(const TextureObject* texture) {
  return texture->parameters.magFilter == GL_NEAREST ||
         readMinFilter(texture->parameters.minFilter).code == FILTER_NEAREST;
}

bool isForced(const Options& options) { return options.anisotropy && options.maxAnisotropy > 1; }

bool wantsAnisotropy(const ContextRecord* ctx, const TextureObject* texture) {
  return texture->parameters.anisotropyLog2 || (isForced(ctx->options) && !isNearestLike(texture));
}

std::uint32_t anisotropyCode(const ContextRecord* ctx, const TextureObject* texture) {
  if (!isForced(ctx->options)) return std::uint32_t(texture->parameters.anisotropyLog2);
  float ratio = std::min(ctx->options.maxAnisotropy, ctx->limits.textureAnisotropy);
  if (ctx->options.areaAnisotropy && texture->anisoAnalysis >= 1 && texture->anisoAnalysis <= 4)
    ratio = std::min(ratio, float(16 >> texture->anisoAnalysis));
  return std::uint32_t(__glFloorLog2(std::uint32_t(std::max(ratio, 1.0f))));
}

void updateWrap(ContextRecord* ctx, TextureObject* texture, std::uint32_t field, GLenum wrap) {
  setField(texture->chip->filter0, field, __TavikTranslateWrapMode(ctx, wrap));
  __TavikFixupWrapModes(ctx, texture);
}

std::uint32_t scaled(float value, double range) { return std::uint32_t(std::clamp(value, 0.0f, 1.0f) * range + 0.5); }

}  // namespace

std::int32_t lodBiasCode(float bias) { return __glFloatToInt(std::clamp(bias, -16.0f, 15.9375f) * 32); }

extern "C" {

std::uint32_t __TavikTranslateWrapMode(ContextRecord* ctx, GLenum wrap) {
  const bool toEdge = ctx->chipContext.options.clampToEdge;
  switch (wrap) {
    case GL_REPEAT:
      return WRAP_REPEAT;
    case GL_MIRRORED_REPEAT:
      return WRAP_MIRROR;
    case GL_CLAMP_TO_BORDER:
      return WRAP_BORDER;
    case GL_MIRROR_CLAMP_TO_BORDER_EXT:
      return WRAP_MIRROR_BORDER;
    case GL_MIRROR_CLAMP_TO_EDGE_EXT:
    case GL_MIRROR_CLAMP_TO_EDGE_ZOX:
      return WRAP_MIRROR_EDGE;
    case GL_CLAMP:
      return toEdge ? WRAP_EDGE : WRAP_CLAMP;
    case GL_MIRROR_CLAMP_EXT:
    case GL_MIRROR_CLAMP_ZOX:
      return toEdge ? WRAP_MIRROR_EDGE : WRAP_MIRROR_CLAMP;
    default:
      return WRAP_EDGE;
  }
}

// The chip blends with the border even with nearest filtering, so clamping wrap modes are then replaced by clamping to
// the edge.
void __TavikFixupWrapModes(ContextRecord* ctx, TextureObject* texture) {
  TextureChipState& chip = *texture->chip;
  const bool nearest = unpackField(FILTER_MAGNIFY, chip.filter0) == FILTER_NEAREST &&
                       unpackField(FILTER_MINIFY, chip.filter0) == FILTER_NEAREST;
  if (nearest) {
    for (const std::uint32_t field : {FILTER_WRAP_S, FILTER_WRAP_T, FILTER_WRAP_R}) {
      const std::uint32_t wrap = unpackField(field, chip.filter0);
      if (wrap != WRAP_CLAMP && wrap != WRAP_MIRROR_CLAMP) continue;
      setField(chip.filter0, field, wrap == WRAP_CLAMP ? WRAP_EDGE : WRAP_MIRROR_EDGE);
      chip.wrapAdjusted = true;
    }
  } else if (chip.wrapAdjusted) {
    chip.wrapAdjusted = false;
    __TavikUpdateSWrapMode(ctx, texture, texture->parameters.wrapS);
    __TavikUpdateTWrapMode(ctx, texture, texture->parameters.wrapT);
    __TavikUpdateRWrapMode(ctx, texture, texture->parameters.wrapR);
  }
}

void __TavikUpdateSWrapMode(ContextRecord* ctx, TextureObject* texture, GLenum wrap) {
  updateWrap(ctx, texture, FILTER_WRAP_S, wrap);
}

void __TavikUpdateTWrapMode(ContextRecord* ctx, TextureObject* texture, GLenum wrap) {
  if (texture->dimension == 1) return setField(texture->chip->filter0, FILTER_WRAP_T, WRAP_REPEAT);
  updateWrap(ctx, texture, FILTER_WRAP_T, wrap);
}

void __TavikUpdateRWrapMode(ContextRecord* ctx, TextureObject* texture, GLenum wrap) {
  if (texture->dimension != 3) return setField(texture->chip->filter0, FILTER_WRAP_R, WRAP_REPEAT);
  updateWrap(ctx, texture, FILTER_WRAP_R, wrap);
}

void __TavikUpdateMinFilter(ContextRecord* ctx, TextureObject* texture, GLenum filter) {
  TextureChipState& chip = *texture->chip;
  auto [code, mip] = readMinFilter(filter);
  if (wantsAnisotropy(ctx, texture)) {
    code = FILTER_ANISOTROPIC;
    if (mip && ctx->options.anisotropyType == MIPMAPS_NEAREST) mip = FILTER_NEAREST;
    if (mip && ctx->options.anisotropyType == MIPMAPS_LINEAR) mip = FILTER_LINEAR;
  }
  if (chip.noFiltering) {
    code = FILTER_NEAREST;
    mip = std::min(mip, FILTER_NEAREST);
  }
  chip.filter1 &= ~(FILTER_SHARPNESS | FILTER_SPREAD);
  setField(chip.filter0, FILTER_MINIFY, code);
  setField(chip.filter0, FILTER_MIPMAPS, mip);
  setField(chip.filter0, FILTER_MAX_ANISOTROPY, anisotropyCode(ctx, texture));
  __TavikFixupWrapModes(ctx, texture);
}

void __TavikUpdateMagFilter(ContextRecord* ctx, TextureObject* texture, GLenum filter) {
  TextureChipState& chip = *texture->chip;
  const std::uint32_t code = chip.noFiltering                ? FILTER_NEAREST
                             : wantsAnisotropy(ctx, texture) ? FILTER_ANISOTROPIC
                             : filter == GL_NEAREST          ? FILTER_NEAREST
                             : filter == GL_LINEAR           ? FILTER_LINEAR
                                                             : unpackField(FILTER_MAGNIFY, chip.filter0);
  setField(chip.filter0, FILTER_MAGNIFY, code);
  __TavikFixupWrapModes(ctx, texture);
}

void __TavikInitTexParams(ContextRecord* ctx, TextureObject* texture) {
  const TexParameters& parameters = texture->parameters;
  constexpr std::uint32_t unusedBits = 3 << 15;
  texture->chip->filter0 &= ~unusedBits;
  texture->chip->filter1 = 0;
  __TavikUpdateMagFilter(ctx, texture, parameters.magFilter);
  __TavikUpdateMinFilter(ctx, texture, parameters.minFilter);
  __TavikUpdateSWrapMode(ctx, texture, parameters.wrapS);
  __TavikUpdateTWrapMode(ctx, texture, parameters.wrapT);
  __TavikUpdateRWrapMode(ctx, texture, parameters.wrapR);
  __TavikUpdateMipLevels(texture);
}

void __TavikUpdateBorderColor(ContextRecord*, TextureObject* texture, std::uint32_t packed) {
  if (!texture->format) return;
  const std::uint32_t a = packed >> 24, r = packed >> 16 & 0xFF, g = packed >> 8 & 0xFF, b = packed & 0xFF;
  const float* color = texture->parameters.borderColor;
  std::uint32_t& word = texture->chip->borderColor;
  switch (texture->format->id) {
    case TEXEL_L8:
    case TEXEL_I8:
      word = r;
      break;
    case TEXEL_A8:
      word = a;
      break;
    case TEXEL_LA8:
    case TEXEL_NOLT:
      word = r | a << 8;
      break;
    case TEXEL_DUDV8:
      word = r | g << 8;
      break;
    case TEXEL_RGB565:
      word = (r & 0xF8) << 8 | (g & 0xFC) << 3 | b >> 3;
      break;
    case TEXEL_ARGB4444:
      word = (a >> 4) << 12 | (r & 0xF0) << 4 | (g & 0xF0) | b >> 4;
      break;
    case TEXEL_ARGB1555:
      word = (a & 0x80) << 8 | (r & 0xF8) << 7 | (g & 0xF8) << 2 | b >> 3;
      break;
    case TEXEL_BGRA8:
    case TEXEL_BGRX8:
    case TEXEL_DXT1:
      word = packed;
      break;
    case TEXEL_RGBA8:
    case TEXEL_RGBX8:
      word = a << 24 | b << 16 | g << 8 | r;
      break;
    case TEXEL_DXT3:
    case TEXEL_DXT5:
      word = packed << 8 | a;
      break;
    case TEXEL_Z32:
      word = scaled(color[0], 4294967295.0);
      break;
    case TEXEL_Z16:
      word = scaled(color[0], 65535);
      break;
    case TEXEL_L16:
    case TEXEL_I16:
      word = scaled(color[0], 65535);
      break;
    case TEXEL_A16:
      word = scaled(color[3], 65535);
      break;
    case TEXEL_LA16:
      word = scaled(color[0], 65535) | scaled(color[3], 65535) << 16;
      break;
    case TEXEL_L32F:
    case TEXEL_I32F:
    case TEXEL_R32F:
      word = std::bit_cast<std::uint32_t>(color[0]);
      break;
    case TEXEL_A32F:
      word = std::bit_cast<std::uint32_t>(color[3]);
      break;
    case TEXEL_L16F:
    case TEXEL_I16F:
    case TEXEL_R16F:
      word = floatToHalf(color[0]);
      break;
    case TEXEL_A16F:
      word = floatToHalf(color[3]);
      break;
    case TEXEL_LA16F:
      word = floatToHalf(color[0]) | std::uint32_t{floatToHalf(color[3])} << 16;
      break;
    case TEXEL_RG16F:
      word = floatToHalf(color[0]) | std::uint32_t{floatToHalf(color[1])} << 16;
      break;
    case TEXEL_ARGB2101010:
      word = scaled(color[3], 3) << 30 | scaled(color[0], 1023) << 20 | scaled(color[1], 1023) << 10 |
             scaled(color[2], 1023);
      break;
    default:  // larger texels do not fit: the CPU draws whatever shows such a border
      word = 0;
  }
}

std::int32_t __TavikCalcTextureLodBias(ContextRecord* ctx, float bias) {
  return lodBiasCode(ctx->options.lodBias + bias);
}

void __TavikUpdateLodBias(ContextRecord* ctx, TexEnvRecord* environment) {
  environment->lodBiasCode = __TavikCalcTextureLodBias(ctx, environment->lodBias);
}
}
