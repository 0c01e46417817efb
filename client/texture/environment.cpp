// glTexEnv: how a unit's texel meets the fragment's colour.
#include <algorithm>
#include <bit>
#include <span>

#include "client/context/state/setter.h"
#include "client/context/texture/environment_key.h"
#include "client/context/texture/texture_marks.h"
#include "client/context/vertex/current.h"
#include "client/dispatch/gl_routines.h"
#include "client/state/program_parameters.h"
#include "client/texture/packed_color.h"

namespace {

constexpr GLenum DOT3_RGB_EXT = 0x8740, DOT3_RGBA_EXT = 0x8741;
constexpr GLenum MODULATE_ADD = 0x8744, MODULATE_SIGNED_ADD = 0x8745, MODULATE_SUBTRACT = 0x8746;
constexpr GLenum OUTPUT_RGB = 0x8748, OUTPUT_ALPHA = 0x8749;  // where a unit's result goes

// What a parameter may be. A value's place is its code in the unit's key.
using Codes = std::span<const GLenum>;

constexpr GLenum modes[] = {GL_REPLACE, GL_MODULATE, GL_ADD, GL_DECAL, GL_BLEND, GL_COMBINE};
constexpr GLenum combineRGB[] = {
    GL_REPLACE,  GL_MODULATE,  GL_ADD,       GL_ADD_SIGNED, GL_INTERPOLATE, GL_SUBTRACT,         GL_BUMP_ENVMAP_ZOX,
    GL_DOT3_RGB, GL_DOT3_RGBA, DOT3_RGB_EXT, DOT3_RGBA_EXT, MODULATE_ADD,   MODULATE_SIGNED_ADD, MODULATE_SUBTRACT};
constexpr GLenum combineAlpha[] = {GL_REPLACE,    GL_MODULATE,         GL_ADD,
                                   GL_ADD_SIGNED, GL_INTERPOLATE,      GL_SUBTRACT,
                                   MODULATE_ADD,  MODULATE_SIGNED_ADD, MODULATE_SUBTRACT};
constexpr GLenum noSource = ~0u;
constexpr GLenum sourcesRGB[] = {GL_TEXTURE,  GL_CONSTANT, GL_PRIMARY_COLOR, GL_PREVIOUS,
                                 GL_TEXTURE0, GL_TEXTURE1, GL_TEXTURE2,      GL_TEXTURE3,
                                 GL_TEXTURE4, GL_TEXTURE5, GL_TEXTURE6,      GL_TEXTURE7,
                                 GL_ZERO,     GL_ONE,      noSource,         GL_SECONDARY_COLOR_ZOX};
constexpr GLenum sourcesAlpha[] = {GL_TEXTURE,  GL_CONSTANT, GL_PRIMARY_COLOR, GL_PREVIOUS, GL_TEXTURE0,
                                   GL_TEXTURE1, GL_TEXTURE2, GL_TEXTURE3,      GL_TEXTURE4, GL_TEXTURE5,
                                   GL_TEXTURE6, GL_TEXTURE7, GL_ZERO,          GL_ONE,      GL_FOG};
constexpr GLenum operandsRGB[] = {GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA};
constexpr GLenum operandsAlpha[] = {GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA};
constexpr GLenum units[] = {GL_TEXTURE0, GL_TEXTURE1, GL_TEXTURE2, GL_TEXTURE3,
                            GL_TEXTURE4, GL_TEXTURE5, GL_TEXTURE6, GL_TEXTURE7};
constexpr GLenum outputs[] = {0,           GL_TEXTURE0, GL_TEXTURE1, GL_TEXTURE2, GL_TEXTURE3,
                              GL_TEXTURE4, GL_TEXTURE5, GL_TEXTURE6, GL_TEXTURE7};
constexpr KeyField notInKey{0, 0};

int codeOf(Codes codes, GLenum value) {
  const auto found = std::find(codes.begin(), codes.end(), value);
  return found == codes.end() || value == noSource ? -1 : static_cast<int>(found - codes.begin());
}

std::uint32_t scaleCode(float scale) { return scale == 1 ? 1 : scale == 2 ? 2 : 3; }

struct EnumParameter {
  GLenum pname;
  GLenum TexEnvRecord::*word;
  Codes codes;
  KeyField field;
};
constexpr EnumParameter enumParameters[] = {
    {GL_TEXTURE_ENV_MODE, &TexEnvRecord::mode, modes, KEY_MODE},
    {GL_COMBINE_RGB, &TexEnvRecord::combineRGB, combineRGB, KEY_COMBINE_RGB},
    {GL_COMBINE_ALPHA, &TexEnvRecord::combineAlpha, combineAlpha, KEY_COMBINE_ALPHA},
    {GL_BUMP_TARGET_ZOX, &TexEnvRecord::bumpTarget, units, KEY_BUMP_TARGET},
    {OUTPUT_RGB, &TexEnvRecord::routeRGB, outputs, notInKey},
    {OUTPUT_ALPHA, &TexEnvRecord::routeAlpha, outputs, notInKey},
};

// Three arguments of a combiner.
struct ArgumentParameters {
  GLenum first;
  GLenum (TexEnvRecord::*words)[3];
  Codes codes;
  const KeyField (&fields)[3];
};
constexpr ArgumentParameters argumentParameters[] = {
    {GL_SOURCE0_RGB, &TexEnvRecord::sourceRGB, sourcesRGB, KEY_SOURCE_RGB},
    {GL_SOURCE0_ALPHA, &TexEnvRecord::sourceAlpha, sourcesAlpha, KEY_SOURCE_ALPHA},
    {GL_OPERAND0_RGB, &TexEnvRecord::operandRGB, operandsRGB, KEY_OPERAND_RGB},
    {GL_OPERAND0_ALPHA, &TexEnvRecord::operandAlpha, operandsAlpha, KEY_OPERAND_ALPHA},
};

struct EnumPlace {
  GLenum* word;
  Codes codes;
  KeyField field;
};
EnumPlace placeOf(TexEnvRecord& env, GLenum pname) {
  for (const EnumParameter& row : enumParameters)
    if (row.pname == pname) return {&(env.*row.word), row.codes, row.field};
  for (const ArgumentParameters& row : argumentParameters)
    if (pname >= row.first && pname < row.first + 3)
      return {&(env.*row.words)[pname - row.first], row.codes, row.fields[pname - row.first]};
  return {};
}

// One value as both kinds of callers pass it.
struct Value {
  GLint integer;
  float real;
};

void setColor(ContextRecord* ctx, TexEnvRecord& env, const float color[4]) {
  std::copy_n(color, 4, env.color);
  queueGroup(ctx, DIRTY_TEXTURE_ENV);
  markChanged(ctx);
  refreshProgramParameters(ctx);
}

// GL's error, or 0 when the value has been stored.
GLenum setEnum(ContextRecord* ctx, TextureUnitState& unit, GLenum pname, GLenum value) {
  const EnumPlace place = placeOf(unit.env, pname);
  if (!place.word) return GL_INVALID_ENUM;
  const int code = codeOf(place.codes, value);
  if (code < 0) return GL_INVALID_ENUM;
  const auto active = static_cast<GLenum>(ctx->attribs.texture.activeUnit);
  if (pname == GL_COMBINE_RGB && value == GL_BUMP_ENVMAP_ZOX && active >= std::size(units)) return GL_INVALID_VALUE;
  if (pname == GL_BUMP_TARGET_ZOX && value == GL_TEXTURE0 + active) return GL_INVALID_VALUE;
  *place.word = value;
  if (place.field.width) setKey(unit, place.field, static_cast<std::uint32_t>(code));
  return 0;
}

GLenum setParameter(ContextRecord* ctx, TextureUnitState& unit, GLenum target, GLenum pname, Value value) {
  TexEnvRecord& env = unit.env;
  if (target == GL_TEXTURE_FILTER_CONTROL && pname == GL_TEXTURE_LOD_BIAS) {
    env.lodBias = value.real;
    if (ctx->chip.updateLodBias) ctx->chip.updateLodBias(ctx, &env);
    return 0;
  }
  if (target == GL_POINT_SPRITE && pname == GL_COORD_REPLACE) {
    env.coordReplace = value.integer != 0;
    queueGroup(ctx, DIRTY_POINT);  // points are drawn in another way
    markProcs(ctx);
    return 0;
  }
  if (target != GL_TEXTURE_ENV) return GL_INVALID_ENUM;
  if (pname == GL_RGB_SCALE || pname == GL_ALPHA_SCALE) {
    if (value.real != 1 && value.real != 2 && value.real != 4) return GL_INVALID_VALUE;
    (pname == GL_RGB_SCALE ? env.rgbScale : env.alphaScale) = value.real;
    setKey(unit, pname == GL_RGB_SCALE ? KEY_RGB_SCALE : KEY_ALPHA_SCALE, scaleCode(value.real));
    return 0;
  }
  return setEnum(ctx, unit, pname, static_cast<GLenum>(value.integer));
}

// `color` for GL_TEXTURE_ENV_COLOR, else null; the vector forms alone have it.
void texEnv(GLenum target, GLenum pname, Value value, const float* color) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const int active = ctx->attribs.texture.activeUnit;
  if (active >= ctx->limits.textureImageUnits) return __glSetError(GL_INVALID_OPERATION);
  saveForPop(ctx, active, TEXTURE_ENVIRONMENT);
  TextureUnitState& unit = ctx->attribs.texture.unit[active];
  if (color && target == GL_TEXTURE_ENV)
    setColor(ctx, unit.env, color);
  else if (const GLenum error = color ? GL_INVALID_ENUM : setParameter(ctx, unit, target, pname, value))
    return __glSetError(error);
  if (unitTextures(ctx, active)) markUnitParameters(ctx, active);
  updateSecondarySource(ctx);
}

}  // namespace

void resetEnvironmentKey(TextureUnitState& unit) {
  for (const EnumParameter& row : enumParameters)
    if (row.field.width) setKey(unit, row.field, static_cast<std::uint32_t>(codeOf(row.codes, unit.env.*row.word)));
  for (const ArgumentParameters& row : argumentParameters)
    for (int i = 0; i < 3; i++)
      setKey(unit, row.fields[i], static_cast<std::uint32_t>(codeOf(row.codes, (unit.env.*row.words)[i])));
  setKey(unit, KEY_RGB_SCALE, scaleCode(unit.env.rgbScale));
  setKey(unit, KEY_ALPHA_SCALE, scaleCode(unit.env.alphaScale));
  setKey(unit, KEY_COMPLETE, 0);
  setCompareKey(unit, {.compareMode = GL_NONE, .compareFunc = GL_LEQUAL});
}

void updateSecondarySource(ContextRecord* ctx) {
  const auto& all = ctx->attribs.texture.unit;
  const bool read = std::any_of(all, all + std::size(units), [](const TextureUnitState& unit) {
    return codeOf(unit.env.sourceRGB, GL_SECONDARY_COLOR_ZOX) >= 0;
  });
  EnableFlags& flags = ctx->attribs.enables.flags;
  if (flags[ENABLE_COMBINER_READS_SECONDARY] == read) return;
  flags.set(ENABLE_COMBINER_READS_SECONDARY, read);
  updateSecondarySourceKey(ctx);
  queueGroup(ctx, DIRTY_LIGHTING);
  markChanged(ctx);
}

extern "C" {

void __glim_TexEnvfv(GLenum target, GLenum pname, const GLfloat* params) {
  float color[4];
  if (pname == GL_TEXTURE_ENV_COLOR) __glClampColorf(currentContext(), color, params);
  texEnv(target, pname, {__glFloatToInt(params[0]), params[0]}, pname == GL_TEXTURE_ENV_COLOR ? color : nullptr);
}

void __glim_TexEnviv(GLenum target, GLenum pname, const GLint* params) {
  float color[4];
  if (pname == GL_TEXTURE_ENV_COLOR) __glClampAndScaleColori(currentContext(), color, params);
  texEnv(target, pname, {params[0], static_cast<float>(params[0])}, pname == GL_TEXTURE_ENV_COLOR ? color : nullptr);
}

void __glim_TexEnvf(GLenum target, GLenum pname, GLfloat param) {
  if (pname == GL_TEXTURE_ENV_COLOR) return __glSetError(GL_INVALID_ENUM);
  __glim_TexEnvfv(target, pname, &param);
}

void __glim_TexEnvi(GLenum target, GLenum pname, GLint param) {
  if (pname == GL_TEXTURE_ENV_COLOR) return __glSetError(GL_INVALID_ENUM);
  __glim_TexEnviv(target, pname, &param);
}

}  // extern "C"
