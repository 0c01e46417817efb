#include "client/shaders/fragment/compile/constants.h"

#include <algorithm>
#include <bit>
#include <numbers>
#include <utility>

#include "client/context/chip/pixel_shader_state.h"
#include "client/context/context.h"
#include "client/context/shaders/program_table.h"
#include "client/shaders/fragment/compile/arb_program.h"
#include "client/shaders/fragment/compile/scan.h"
#include "client/shaders/fragment/compile/translate.h"
#include "client/shaders/fragment/optimiser/psopt.h"
#include "client/state/fog_factor.h"
#include "client/state/stages.h"

namespace {

constexpr float bitsAsFloat(std::uint32_t bits) { return std::bit_cast<float>(bits); }

struct DerivedValue {
  DerivedConstant constant;
  float value[4];
};
constexpr DerivedValue derivedValues[] = {
    {DERIVED_EXP_LOG, {0, std::numbers::log2e_v<float>, std::numbers::ln2_v<float>, 0}},
    {DERIVED_SIN_COS_1, {-1 / 48.0f, -0.125f, std::numbers::pi_v<float>, bitsAsFloat(0x3E22F983)}},
    {DERIVED_SIN_COS_2,
     {bitsAsFloat(0xB5D00D01), bitsAsFloat(0xB7B60B61), bitsAsFloat(0x3B2AAAAB), bitsAsFloat(0x39888889)}},
    {DERIVED_ARC_SINE,
     {bitsAsFloat(0xBE593484), bitsAsFloat(0x3D981627), bitsAsFloat(0xBC996E30), bitsAsFloat(0x3FC90DA4)}},
    {DERIVED_ARC_TANGENT, {bitsAsFloat(0x3F43B24E), bitsAsFloat(0x3D6EE04D), bitsAsFloat(0x3EDCF805), 0}},
    {DERIVED_ONE_MINUS_ONE, {1, -1, 0, 0}},
    {DERIVED_LIGHTING, {1, 1, 1, bitsAsFloat(0x42FFFF7D)}},
};

unsigned slotOf(std::uint16_t reg) { return reg & ~neutralConstant; }

// Sets a sampler's constant: 1/width, 1/height, the result of failed comparisons, and `w`. Returns whether it changed.
bool setSamplerConstant(const FSScanState& scan, const FSTranslateState& work, unsigned sampler, bool floatFormat,
                        float w) {
  const FSSampler& s = scan.sampler[sampler];
  const TextureObject* texture = s.rectangle || s.shadow ? fsBoundTexture(scan, sampler) : nullptr;
  if (!texture || !texture->levels) return false;
  const TextureLevel& level = texture->levels[texture->parameters.clampedBaseLevel];
  const auto inverse = [](float size) { return size > 0 ? 1 / size : 0; };
  return __TavikFSSetConstantSlot(work.shader, slotOf(work.samplerConstant) + s.constant, inverse(level.innerWidthF),
                                  inverse(level.innerHeightF), texture->parameters.compareFailValue, w, floatFormat);
}

bool usesFloats(const ContextRecord* ctx) { return ctx->chipContext.flags & CHIP_QUISK; }

// The constants must be uploaded again.
void constantsChanged(CompiledPixelShader* shader) { shader->constantsCopied = false; }

}  // namespace

std::uint32_t FloatToS16E7(std::uint32_t ieee) {
  const std::uint32_t sign = ieee >> 31 << 23, exponent = ieee >> 23 & 0xFF;
  if (exponent <= 64) return 0;
  if (exponent > 191) return sign | 0x7FFFFF;
  return sign | (exponent - 64) << 16 | (ieee & 0x7FFFFF) >> 7;
}

int __TavikFSSetConstantSlot(CompiledPixelShader* shader, unsigned slot, float x, float y, float z, float w,
                             bool floatFormat) {
  if (slot >= fragmentConstants) return 0;
  const float values[] = {x, y, z, w};
  bool changed = false;
  for (unsigned i = 0; i < 4; ++i) {
    const auto bits = std::bit_cast<std::uint32_t>(values[i]);
    const std::uint32_t word = floatFormat ? bits : FloatToS16E7(bits);
    changed |= std::exchange(shader->constants[slot][i], word) != word;
  }
  return changed;
}

void __TavikFSLoadLiteralConstants(const FSTranslation& t, KnownConstants& known, bool floatFormat) {
  const FSScanState& scan = t.scan;
  CompiledPixelShader* shader = t.work.shader;
  const auto store = [&](unsigned slot, const float(&v)[4]) {
    __TavikFSSetConstantSlot(shader, slot, v[0], v[1], v[2], v[3], floatFormat);
    known.mask |= std::uint64_t{1} << slot;
    std::copy_n(v, 4, known.value[slot]);
  };
  for (const DerivedValue& derived : derivedValues)
    if (scan.derivedNeeded >> derived.constant & 1) store(slotOf(t.work.derived[derived.constant]), derived.value);
  for (unsigned i = 0; i < fragmentSamplers; ++i) setSamplerConstant(scan, t.work, i, floatFormat, 1);
  for (unsigned slot = 0; slot < fragmentConstants; ++slot)
    if (scan.defined[slot]) store(slot, scan.literal[slot]);
  shader->constantsCopied = false;
}

void __TavikILFSLoadExternalConstantFloat(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work,
                                          int count, unsigned number, float x, float y, float z, float w) {
  const auto bits = [](float value) { return std::bit_cast<std::uint32_t>(value); };
  if (ctx->soft.il.fragment)
    __glSetILConstFloat(ctx, ctx->soft.il.fragment, static_cast<std::int32_t>(number), bits(x), bits(y), bits(z),
                        bits(w));
  for (int i = 0; i < count; ++i) {
    if (!scan[i].usesConstant(number) || !work[i].shader) continue;
    if (__TavikFSSetConstantSlot(work[i].shader, scan[i].constantSlot(number), x, y, z, w, usesFloats(ctx)))
      constantsChanged(work[i].shader);
  }
}

void __TavikILFSLoadRectScaleShadowFail(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work) {
  if (!scan->samplerConstantCount) return;
  bool changed = false;
  for (unsigned i = 0; i < fragmentSamplers; ++i)
    changed |= setSamplerConstant(*scan, *work, i, usesFloats(ctx), std::bit_cast<float>(work->shader->shadowFail[i]));
  if (changed) constantsChanged(work->shader);
}

void __TavikILFSLoadViewportScaleBias(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work) {
  if (!scan->windowPosition) return;
  const ViewportAttribs& v = ctx->attribs.viewport;
  const float width = static_cast<float>(v.width) / 2, height = static_cast<float>(v.height) / 2;
  const auto nearest = static_cast<float>(v.depthNear), farthest = static_cast<float>(v.depthFar);
  const bool floats = usesFloats(ctx);
  int changed = __TavikFSSetConstantSlot(work->shader, slotOf(work->derived[DERIVED_WINDOW_SCALE]), width, height,
                                         (farthest - nearest) / 2, 0, floats);
  changed |= __TavikFSSetConstantSlot(work->shader, slotOf(work->derived[DERIVED_WINDOW_OFFSET]),
                                      static_cast<float>(v.x) + width, static_cast<float>(v.y) + height,
                                      (nearest + farthest) / 2, 0, floats);
  if (changed) constantsChanged(work->shader);
}

void __TavikILFSLoadFog(ContextRecord* ctx, const FSScanState* scan, const FSTranslateState* work) {
  if (!work->fogMode) return;
  const FogAttribs& fog = ctx->attribs.fog;
  const auto [a, b, exponent, squared] = fogParametersOfFragments(fog);
  const bool floats = usesFloats(ctx);
  int changed = __TavikFSSetConstantSlot(work->shader, slotOf(work->derived[DERIVED_FOG_PARAMETERS]), a, b, exponent,
                                         squared, floats);
  changed |= __TavikFSSetConstantSlot(work->shader, slotOf(work->derived[DERIVED_FOG_COLOUR]), fog.color[0],
                                      fog.color[1], fog.color[2], 0, floats);
  if (changed) constantsChanged(work->shader);
}

// No constants are derived from the application's.
void __TavikLoadDerivedConstants(ContextRecord*) {}
void DestroyDerivedConstantList(std::uint32_t) {}

void __TavikILFSLoadConstants(ContextRecord* ctx) {
  if (fragmentStage(ctx) == FragmentStage::glsl) return __TavikGLSLFSLoadParameters(ctx, 0);
  if (fragmentStage(ctx) != FragmentStage::arb) return;
  const FragmentProgramObject& object = fragmentProgramInUse(ctx);
  if (!object.parsed.tokens.empty()) __TavikILFSBackDoorLoadParameters(ctx, &object);
}
