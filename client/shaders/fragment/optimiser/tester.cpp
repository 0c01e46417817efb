#include "client/shaders/fragment/optimiser/tester.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <iterator>

#include "client/shaders/fragment/optimiser/psopt.h"

namespace {

// Made-up value from 0 to 1, for inputs, texels and unknown constants. Equal arguments give equal values.
double madeUp(const TesterState& state, std::uint32_t n, std::uint32_t k) {
  const std::uint32_t sum = state.e * (state.e + n) + state.f * (state.f + k);
  return (static_cast<std::int32_t>(sum) >> 8 & 0xFFFF) / 65535.0;
}

double log2OrLowest(double x) { return x <= 0 ? -1.0e38 : std::log(x) / std::log(2.0); }

double* registerOf(TesterState* state, std::uint32_t reg, std::uint32_t channel) {
  if (channel < 4) {
    if (reg < std::size(state->first)) return &state->first[reg][channel];
    if (reg >= 10000 && reg - 10000 < std::size(state->second)) return &state->second[reg - 10000][channel];
  }
  state->error = 1;
  return nullptr;
}

double source(TesterState* state, const NeutralAlu& pair, unsigned slot, unsigned c) {
  return PSO2TesterReadRegister(state, c == 3 ? pair.alphaSrc[slot] : pair.rgbSrc[slot], c);
}

// One channel of the presubtract unit's result.
double PSO2TesterPresubtract(TesterState* state, const NeutralAlu& pair, unsigned c) {
  const double a = source(state, pair, 0, c);
  switch (c == 3 ? pair.alphaPresub : pair.rgbPresub) {
    case NEUTRAL_1_MINUS_2A:
      return 1 - 2 * a;
    case NEUTRAL_B_MINUS_A:
      return source(state, pair, 1, c) - a;
    case NEUTRAL_A_PLUS_B:
      return source(state, pair, 1, c) + a;
    case NEUTRAL_1_MINUS_A:
      return 1 - a;
    default:
      state->error = 1;
      return 0;
  }
}

double channel(TesterState* state, const NeutralAlu& pair, const NeutralArgument& argument, unsigned i,
               std::uint8_t modifier) {
  constexpr double constants[] = {0, 0.5, 1};
  const unsigned c = argument.channel[i];
  double v = c >= NEUTRAL_ZERO                     ? constants[c - NEUTRAL_ZERO]
             : argument.slot == neutralPresubtract ? PSO2TesterPresubtract(state, pair, c)
                                                   : source(state, pair, argument.slot, c);
  if (modifier & NEUTRAL_ABSOLUTE) v = std::fabs(v);
  return modifier & NEUTRAL_NEGATE ? -v : v;
}

// Evaluate an argument. False: invalid code or modifier.
bool PSO2TesterRGBArgument(TesterState* state, const NeutralAlu& pair, unsigned index, double (&value)[3]) {
  const std::uint8_t code = pair.rgbArg[index], modifier = pair.rgbMod[index];
  if (code >= std::size(neutralRgbArguments) || modifier > 3) return !(state->error = 1);
  for (unsigned i = 0; i < 3; ++i) value[i] = channel(state, pair, neutralRgbArguments[code], i, modifier);
  return true;
}
bool PSO2TesterAlphaArgument(TesterState* state, const NeutralAlu& pair, unsigned index, double& value) {
  const std::uint8_t code = pair.alphaArg[index], modifier = pair.alphaMod[index];
  if (code >= std::size(neutralAlphaArguments) || modifier > 3) return !(state->error = 1);
  value = channel(state, pair, neutralAlphaArguments[code], 0, modifier);
  return true;
}

// False: invalid operation.
bool alphaResult(const NeutralAlu& pair, const double (&a)[3], double dot, double& result) {
  switch (pair.alphaOp) {
    case NEUTRAL_ALPHA_MAD:
      result = a[0] * a[1] + a[2];
      return true;
    case NEUTRAL_ALPHA_DP:
      result = dot;
      return true;
    case NEUTRAL_ALPHA_MIN:
      result = std::min(a[0], a[1]);
      return true;
    case NEUTRAL_ALPHA_MAX:
      result = std::max(a[0], a[1]);
      return true;
    case NEUTRAL_ALPHA_CND:
      result = a[2] > 0.5 ? a[0] : a[1];
      return true;
    case NEUTRAL_ALPHA_CMP:
      result = a[2] >= 0 ? a[0] : a[1];
      return true;
    case NEUTRAL_ALPHA_FRC:
      result = a[0] - std::floor(a[0]);
      return true;
    case NEUTRAL_ALPHA_EX2:
      result = std::exp2(a[0]);
      return true;
    case NEUTRAL_ALPHA_LN2:
      result = log2OrLowest(a[0]);
      return true;
    case NEUTRAL_ALPHA_RCP:
      result = a[0] == 0 ? 1e30 : 1 / a[0];
      return true;
    case NEUTRAL_ALPHA_RSQ:
      result = a[0] == 0 ? 1e30 : 1 / std::sqrt(std::fabs(a[0]));
      return true;
    default:
      return false;
  }
}

bool rgbResult(const NeutralAlu& pair, const double (&a)[3][3], double fourth, double (&result)[3]) {
  const double dot3 = a[0][0] * a[1][0] + a[0][1] * a[1][1] + a[0][2] * a[1][2];
  for (unsigned c = 0; c < 3; ++c) {
    const double x = a[0][c], y = a[1][c], z = a[2][c];
    switch (pair.rgbOp) {
      case NEUTRAL_RGB_MAD:
        result[c] = x * y + z;
        break;
      case NEUTRAL_RGB_DP3:
        result[c] = dot3;
        break;
      case NEUTRAL_RGB_DP4:
        result[c] = dot3 + fourth;
        break;
      case NEUTRAL_RGB_D2A:
        result[c] = a[0][0] * a[1][0] + a[0][1] * a[1][1] + a[2][2];
        break;
      case NEUTRAL_RGB_MIN:
        result[c] = std::min(x, y);
        break;
      case NEUTRAL_RGB_MAX:
        result[c] = std::max(x, y);
        break;
      case NEUTRAL_RGB_CND:
        result[c] = z > 0.5 ? x : y;
        break;
      case NEUTRAL_RGB_CMP:
        result[c] = z >= 0 ? x : y;
        break;
      case NEUTRAL_RGB_FRC:
        result[c] = x - std::floor(x);
        break;
      case NEUTRAL_RGB_REP:
        result[c] = 0;  // the caller has the alpha half's result
        break;
      default:
        return false;
    }
  }
  return true;
}

bool finish(double& value, std::uint8_t scale, bool clamp) {
  if (scale >= std::size(neutralScales)) return false;
  value *= neutralScales[scale];
  if (clamp) value = std::clamp(value, 0.0, 1.0);
  return true;
}

}  // namespace

void PSO2TesterWriteRegister(TesterState* state, std::uint32_t reg, std::uint32_t channel, double value) {
  if (double* place = registerOf(state, reg, channel)) *place = value;
}

double PSO2TesterReadRegister(TesterState* state, std::uint32_t reg, std::uint32_t channel) {
  if (reg & neutralConstant) {
    reg &= 0x7FFF;
    if (reg < std::size(state->constants) && channel < 4) return state->constants[reg][channel];
    state->error = 1;
    return 0;
  }
  const double* place = registerOf(state, reg, channel);
  return place ? *place : 0;
}

int PSO2TesterRunTexture(TesterState* state, const NeutralTexture* instruction) {
  const NeutralTexture& t = *instruction;
  if (t.texOp == NEUTRAL_TEX_NONE) return 1;
  if (isNeutralConstant(t.texCoord)) {
    state->error = 1;
    return 0;
  }
  double c[4];
  for (unsigned i = 0; i < 4; ++i) c[i] = PSO2TesterReadRegister(state, t.texCoord, i);
  if (t.texOp == NEUTRAL_TEX_KILL) {
    state->kill += c[0] + c[1] + c[2] + c[3];
    return 1;
  }
  if (t.texOp == NEUTRAL_TEX_SAMPLE) c[2] = c[3] = 0;
  for (unsigned i = 0; i < 4; ++i)
    if (t.texNoWrite >> i & 1) c[i] = 0;
  const double hash = madeUp(*state, t.texUnit, t.texOp);
  for (unsigned i = 0; i < 4; ++i) {
    double whole;
    c[i] = std::modf(std::fabs(c[0] + c[i] + hash), &whole);
  }
  for (unsigned i = 0; i < 4; ++i) PSO2TesterWriteRegister(state, t.texDst, i, c[i]);
  return 1;
}

int PSO2TesterRunALU(TesterState* state, const NeutralAlu* instruction) {
  const NeutralAlu& p = *instruction;
  double rgbArguments[3][3], alphaArguments[3];
  for (unsigned i = 0; i < 3; ++i)
    if (!PSO2TesterRGBArgument(state, p, i, rgbArguments[i]) ||
        !PSO2TesterAlphaArgument(state, p, i, alphaArguments[i]))
      return 0;

  double rgb[3], alpha;
  if (!rgbResult(p, rgbArguments, alphaArguments[0] * alphaArguments[1], rgb) ||
      !alphaResult(p, alphaArguments, rgb[0], alpha))
    return 0;
  if (p.rgbOp == NEUTRAL_RGB_REP) std::fill_n(rgb, 3, alpha);

  if ((p.rgbOutMask && p.rgbTarget > 3) || (p.alphaOut && p.alphaTarget > 3)) return 0;
  for (unsigned c = 0; c < 3; ++c) {
    if (!finish(rgb[c], p.rgbScale, p.rgbClamp)) return 0;
    if (p.rgbWriteMask >> c & 1) PSO2TesterWriteRegister(state, p.rgbDst, c, rgb[c]);
    if (p.rgbOutMask >> c & 1) state->output[p.rgbTarget][c] = rgb[c];
  }
  if (!finish(alpha, p.alphaScale, p.alphaClamp)) return 0;
  if (p.alphaWrite) PSO2TesterWriteRegister(state, p.alphaDst, 3, alpha);
  if (p.alphaOut) state->output[p.alphaTarget][3] = alpha;
  if (p.depthOut) state->depth = alpha;
  return 1;
}

int PSO2TesterRunShader(const NeutralInstruction* program, const KnownConstants* constants, float fill,
                        TesterResult* result, void* memory, std::size_t size) {
  if (size < sizeof(TesterState)) return 0;
  TesterState* state = static_cast<TesterState*>(memory);
  state->e = 0xAF67F213;
  state->f = 0x87654321;
  state->error = 0;
  state->kill = state->depth = 0;
  std::fill_n(&state->first[0][0], sizeof state->first / sizeof(double), fill);
  std::fill_n(&state->second[0][0], sizeof state->second / sizeof(double), fill);
  std::fill_n(&state->output[0][0], sizeof state->output / sizeof(double), fill);
  for (unsigned i = 0; i < std::size(state->constants); ++i)
    for (unsigned c = 0; c < 4; ++c)
      state->constants[i][c] =
          constants && constants->has(i) ? constants->value[i][c] : static_cast<float>(madeUp(*state, i, c));

  const std::uint32_t count = program->kind == NEUTRAL_HEADER ? program->header.count : 0;
  for (std::uint32_t at = program->kind == NEUTRAL_HEADER; at <= count; ++at) {
    const NeutralInstruction& slot = program[at];
    if (slot.kind == NEUTRAL_INPUT) {
      const NeutralInput& i = slot.input;
      for (unsigned c = 0; c < 4; ++c) {
        if (i.routeColorMode) {
          const double v = madeUp(*state, i.routeColor, c);
          PSO2TesterWriteRegister(state, i.routeColorDest, c, i.routeColorAdjust ? 2 * v - 1 : v);
        }
        if (i.routeTexEnable)
          PSO2TesterWriteRegister(state, i.routeTexDest, c, madeUp(*state, i.routeTexSet, i.routeTexAdjust + c));
      }
    } else if (slot.kind == NEUTRAL_TEXTURE) {
      if (!PSO2TesterRunTexture(state, &slot.tex)) return 0;
    } else if (slot.isAlu()) {
      if (!PSO2TesterRunALU(state, &slot.alu)) return 0;
    } else if (slot.kind != NEUTRAL_HEADER) {
      return 0;
    }
  }

  // Makes infinities and NaNs comparable.
  for (auto& target : state->output)
    for (double& value : target)
      if (!std::isfinite(value))
        value = std::bit_cast<double>(std::bit_cast<std::uint64_t>(value) & 0x000FFFFF00000000u);
  std::memcpy(result->output, state->output, sizeof result->output);
  result->output[3][0] += state->kill;
  result->output[3][1] += state->depth;
  return !state->error;
}

int PSO2TesterCompareResults(const TesterResult* reference, const TesterResult* candidate) {
  for (unsigned i = 0; i < 4; ++i) {
    unsigned near = 0;
    for (unsigned c = 0; c < 4; ++c) {
      const double r = reference->output[i][c], v = candidate->output[i][c];
      if (r == v) continue;
      const double tolerance = std::fabs(v * 0.00001);
      if (!(v - tolerance < r && r < v + tolerance)) return 0;
      ++near;
    }
    if (near == 4) return 0;  // all four components off cannot come from rounding
  }
  return 1;
}
