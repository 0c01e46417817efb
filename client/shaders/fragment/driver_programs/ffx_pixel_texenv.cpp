// IL code for texture environments.
#include <algorithm>

#include "client/shaders/fragment/driver_programs/ffx_pixel.h"
#include "client/texture/combiner_functions.h"

namespace {

constexpr std::uint32_t xyz = ilWriteMask(7), w = ilWriteMask(8);

constexpr std::uint32_t xyz0 = ilSelect(IL_X, IL_Y, IL_Z, IL_0), xyz1 = ilSelect(IL_X, IL_Y, IL_Z, IL_1),
                        onlyW = ilSelect(IL_0, IL_0, IL_0, IL_W), w111 = ilSelect(IL_1, IL_1, IL_1, IL_W),
                        www0 = ilSelect(IL_W, IL_W, IL_W, IL_0);

// ---- The classic modes ---------------------------------------------------------------------------------------------

enum Format : std::uint8_t { A = 1, L = 2, LA = 4, I = 8, RGB = 16, RGBA = 32, ANY = 63 };

Format formatOf(GLenum base) {
  switch (base) {
    case GL_ALPHA:
    case GL_DUDV_ZOX:
      return A;
    case GL_LUMINANCE:
      return L;
    case GL_LUMINANCE_ALPHA:
      return LA;
    case GL_INTENSITY:
      return I;
    case GL_RGB:
      return RGB;
    default:
      return RGBA;
  }
}

enum Source : std::uint8_t { NONE, TEXEL, INCOMING, ENVIRONMENT_COLOR };
struct Term {
  Source source = NONE;
  std::uint32_t modifier = ilIdentitySelect;
};
struct ClassicStep {
  GLenum mode;
  std::uint8_t formats;
  ILOpcode opcode;
  Term terms[3];
  std::uint32_t write = ilWriteAll;
};
// Sums can exceed 1, but the next unit must get clamped values.
constexpr std::uint32_t sum = ilWriteAll | ilSaturate;
constexpr ClassicStep classicSteps[] = {
    {GL_REPLACE, RGBA | LA | I, IL_MOV, {{TEXEL}}},
    {GL_REPLACE, A, IL_ADD, {{INCOMING, xyz0}, {TEXEL, onlyW}}},
    {GL_REPLACE, RGB | L, IL_ADD, {{INCOMING, onlyW}, {TEXEL, xyz0}}},
    {GL_MODULATE, A, IL_MUL, {{TEXEL, w111}, {INCOMING}}},
    {GL_MODULATE, RGB, IL_MUL, {{TEXEL, xyz1}, {INCOMING}}},
    {GL_MODULATE, L | LA | I | RGBA, IL_MUL, {{TEXEL}, {INCOMING}}},
    {GL_DECAL, RGB, IL_ADD, {{TEXEL, xyz0}, {INCOMING, onlyW}}},
    {GL_DECAL, RGBA, IL_LRP, {{TEXEL, www0}, {TEXEL, xyz0}, {INCOMING}}},
    {GL_BLEND, I, IL_LRP, {{TEXEL}, {ENVIRONMENT_COLOR}, {INCOMING}}},
    {GL_BLEND, ANY & ~I, IL_LRP, {{TEXEL}, {ENVIRONMENT_COLOR}, {INCOMING}}, xyz},
    {GL_BLEND, ANY & ~I, IL_MUL, {{TEXEL}, {INCOMING}}, w},
    {GL_ADD, A, IL_MAD, {{INCOMING}, {TEXEL, w111}, {TEXEL, ilReplicate(IL_0)}}},
    {GL_ADD, L | LA | RGB | RGBA, IL_MAD, {{INCOMING}, {TEXEL, w111}, {TEXEL, xyz0}}, sum},
    {GL_ADD, I, IL_MAD, {{INCOMING}, {TEXEL, ilReplicate(IL_1)}, {TEXEL}}, sum},
};

// ---- Combiners -----------------------------------------------------------------------------------------------------

ILOperand combinerOperand(const FfxPixelProgram& p, int unit, GLenum source, GLenum operand) {
  const bool alpha = operand == GL_SRC_ALPHA || operand == GL_ONE_MINUS_SRC_ALPHA;
  const bool complement = operand == GL_ONE_MINUS_SRC_COLOR || operand == GL_ONE_MINUS_SRC_ALPHA;
  if (source == GL_ZERO || source == GL_ONE)
    return ilSource(IL_REG_COLOR, 0, ilReplicate((source == GL_ONE) != complement ? IL_1 : IL_0));

  const std::uint32_t modifier = (alpha ? ilReplicate(IL_W) : ilIdentitySelect) | (complement ? ilComplement : 0);
  switch (source) {
    case GL_TEXTURE:
      return ilSource(IL_REG_TEMP, p.texel(unit), modifier);
    case GL_CONSTANT:
      return ilSource(IL_REG_CONST, static_cast<std::uint32_t>(unit), modifier);
    case GL_PRIMARY_COLOR:
      return ilSource(IL_REG_COLOR, 0, modifier);
    case GL_SECONDARY_COLOR_ZOX:
      return ilSource(IL_REG_SECONDARY, 0, modifier);
    default:
      break;
  }
  const int other = static_cast<int>(source) - GL_TEXTURE0;
  if (other >= 0 && other < ffxPixelUnits) return ilSource(IL_REG_TEMP, p.texel(other), modifier);
  return p.incoming(modifier);
}

ILOperand __glZOXFFCombineSourceRGB(const FfxPixelProgram& p, int unit, int i) {
  return combinerOperand(p, unit, p.unit(unit).sourceRGB[i], p.unit(unit).operandRGB[i]);
}
ILOperand __glZOXFFCombineSourceAlpha(const FfxPixelProgram& p, int unit, int i) {
  return combinerOperand(p, unit, p.unit(unit).sourceAlpha[i], p.unit(unit).operandAlpha[i]);
}

ILOperand with(ILOperand operand, std::uint32_t modifierBits) {
  operand.modifier = operand.sourceModifier() | modifierBits;
  operand.token |= ilHasModifier;
  return operand;
}

struct Combiner {
  GLenum function;
  ILOpcode opcode;
  std::uint8_t order[3];                                // GL's number of each instruction operand
  std::uint32_t firstModifier = 0, secondModifier = 0;  // added to GL's operands 0 and 1
};
constexpr Combiner combiners[] = {
    {GL_REPLACE, IL_MOV, {0}},
    {GL_MODULATE, IL_MUL, {0, 1}},
    {GL_ADD, IL_ADD, {0, 1}},
    {GL_ADD_SIGNED, IL_ADD, {0, 1}, 0, ilBias},
    {GL_INTERPOLATE, IL_LRP, {2, 0, 1}},
    {GL_SUBTRACT, IL_SUB, {0, 1}},
    {GL_DOT3_RGB, IL_DP3, {0, 1}, ilBias, ilBias},
    {GL_DOT3_RGBA, IL_DP3, {0, 1}, ilBias, ilBias},
    {GL_DOT3_RGB_EXT, IL_DP3, {0, 1}, ilBias, ilBias},
    {GL_DOT3_RGBA_EXT, IL_DP3, {0, 1}, ilBias, ilBias},
    {GL_MODULATE_ADD_ZOX, IL_MAD, {0, 2, 1}},
    {GL_MODULATE_SIGNED_ADD_ZOX, IL_MAD, {0, 2, 1}, 0, ilBias},
    {GL_MODULATE_SUBTRACT_ZOX, IL_MAD, {0, 2, 1}, 0, ilNegateAll},
};
constexpr const Combiner* combinerOf(GLenum function) {
  return std::ranges::find(combiners, function, &Combiner::function);
}
static_assert(eachCombiner([](GLenum function) { return combinerOf(function) != std::end(combiners); }));

void combine(FfxPixelProgram& p, int unit, GLenum function, std::uint32_t write, std::uint32_t scaleCode,
             std::uint32_t firstModifier, const ILOperand (&operands)[3]) {
  const Combiner* const row = combinerOf(function);
  const auto source = [&](unsigned i) {
    const unsigned number = row->order[i];
    const std::uint32_t bits = number == 0 ? row->firstModifier | firstModifier : number == 1 ? row->secondModifier : 0;
    return bits ? with(operands[number], bits) : operands[number];
  };
  const std::uint32_t modifier = write | ilSaturate | scaleCode << ilScaleShift;
  const ILOperand destination = ilDestination(IL_REG_TEMP, p.result(unit), modifier);
  const unsigned sources = ilFormParts[static_cast<unsigned>(ilForm(row->opcode))].sources;
  if (sources == 1)
    p.emit(row->opcode, {destination, source(0)});
  else if (sources == 2)
    p.emit(row->opcode, {destination, source(0), source(1)});
  else
    p.emit(row->opcode, {destination, source(0), source(1), source(2)});
}

std::uint32_t scaleCode(std::uint8_t scale) { return scale == 4 ? 2 : scale == 2 ? 1 : 0; }

void __glZOXFFCombineFunctionRGB(FfxPixelProgram& p, int unit, const ILOperand (&operands)[3]) {
  const FfxPixelUnit& env = p.unit(unit);
  std::uint32_t scale = scaleCode(env.rgbScale), firstModifier = 0;
  switch (env.combineRGB) {
    case GL_DOT3_RGB:
    case GL_DOT3_RGBA:
      // The operands are v - 0.5 instead of 2v - 1, so the dot product must be multiplied by 4. A unit scale of 4 makes
      // that 16, but instructions scale by 8 at most, so the first operand is doubled.
      if (scale == 2) firstModifier = ilDouble;
      scale = scale ? 3 : 2;
      break;
    case GL_DOT3_RGB_EXT:
    case GL_DOT3_RGBA_EXT:
      scale = 2;  // ignores the unit's scale
      break;
    default:
      break;
  }
  combine(p, unit, env.combineRGB, xyz, scale, firstModifier, operands);
}

void __glZOXFFCombineFunctionAlpha(FfxPixelProgram& p, int unit, const ILOperand (&operands)[3]) {
  const FfxPixelUnit& env = p.unit(unit);
  combine(p, unit, env.combineAlpha, w, scaleCode(env.alphaScale), 0, operands);
}

void __glZOXFFCombineDot3Alpha(FfxPixelProgram& p, int unit) {
  const std::uint32_t result = p.result(unit);
  p.emit(IL_MOV, {ilDestination(IL_REG_TEMP, result, w), ilSource(IL_REG_TEMP, result, ilReplicate(IL_X))});
}

}  // namespace

void __glZOXFFLookupFixedTexEnv(FfxPixelProgram& p, int unit) {
  const Format format = formatOf(p.unit(unit).format);
  const auto operand = [&](const Term& term) {
    switch (term.source) {
      case TEXEL:
        return ilSource(IL_REG_TEMP, p.texel(unit), term.modifier);
      case ENVIRONMENT_COLOR:
        return ilSource(IL_REG_CONST, static_cast<std::uint32_t>(unit), term.modifier);
      default:
        return p.incoming(term.modifier);
    }
  };
  bool written = false;
  for (const ClassicStep& step : classicSteps) {
    if (step.mode != p.unit(unit).mode || !(step.formats & format)) continue;
    written = true;
    const ILOperand result = ilDestination(IL_REG_TEMP, p.result(unit), step.write);
    if (step.terms[2].source)
      p.emit(step.opcode, {result, operand(step.terms[0]), operand(step.terms[1]), operand(step.terms[2])});
    else if (step.terms[1].source)
      p.emit(step.opcode, {result, operand(step.terms[0]), operand(step.terms[1])});
    else
      p.emit(step.opcode, {result, operand(step.terms[0])});
  }
  // GL does not define GL_DECAL for other formats.
  if (!written) p.emit(IL_MOV, {ilDestination(IL_REG_TEMP, p.result(unit)), p.incoming()});
}

void __glZOXFFLookupTexEnvCombine(FfxPixelProgram& p, int unit) {
  ILOperand operands[3];
  for (int i = 0; i < 3; ++i) operands[i] = __glZOXFFCombineSourceRGB(p, unit, i);
  __glZOXFFCombineFunctionRGB(p, unit, operands);
  const GLenum function = p.unit(unit).combineRGB;
  if (function == GL_DOT3_RGBA || function == GL_DOT3_RGBA_EXT) {
    __glZOXFFCombineDot3Alpha(p, unit);
    return;
  }
  for (int i = 0; i < 3; ++i) operands[i] = __glZOXFFCombineSourceAlpha(p, unit, i);
  __glZOXFFCombineFunctionAlpha(p, unit, operands);
}
