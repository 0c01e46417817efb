#include "client/context/shaders/internal_shaders.h"

#include <algorithm>
#include <span>
#include <utility>

#include "client/context/chip/pixel_shader_state.h"
#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/shaders/fragment/program.h"

namespace {

using Token = std::uint32_t;

constexpr Token r(Token n) { return ilRegister(IL_REG_TEMP, n); }
constexpr Token c(Token n) { return ilRegister(IL_REG_CONST, n); }
constexpr Token coordinate(Token n) { return ilRegister(IL_REG_TEXCOORD, n); }
constexpr Token color = ilRegister(IL_REG_COLOR, 0), out = ilRegister(IL_REG_COLOR_OUT, 0),
                depth = ilRegister(IL_REG_DEPTH_OUT, 0);
constexpr Token declare = ilOpcodeToken(IL_DCL, ilFragmentInput);
constexpr Token sampler(Token unit) { return ilOpcodeToken(IL_DCLSAMPLER, ilSampler(IL_2D) | unit); }
constexpr Token sample(Token unit) { return ilOpcodeToken(IL_TEX, unit); }
// Destination with a write mask, which is the next token.
constexpr Token part(Token reg) { return reg | ilHasModifier; }
constexpr Token x = ilWriteMask(1), y = ilWriteMask(2), z = ilWriteMask(4), w = ilWriteMask(8);

#define HEADER ilVersionToken, ilFragmentHeader
#define SAMPLE_UNIT_0 HEADER, sampler(0), declare, coordinate(0), sample(0), r(0), coordinate(0)

// clang-format off
constexpr Token passThrough[] = {HEADER, declare, color, IL_MOV, out, color, IL_END};
constexpr Token passThroughClamped[] = {HEADER, declare, color, IL_COLORCLAMP, out, color, IL_END};

constexpr Token accumulate[] = {HEADER,        sampler(0), sampler(1),    declare, coordinate(0), declare,
                                coordinate(1), sample(0),  r(0),          coordinate(0),
                                sample(1),     r(1),       coordinate(1), IL_MAD,  out,           r(0),
                                c(18),         r(1),       IL_END};
constexpr Token scaled[] = {SAMPLE_UNIT_0, IL_MUL, out, r(0), c(18), IL_END};
constexpr Token added[] = {SAMPLE_UNIT_0, IL_ADD, out, r(0), c(18), IL_END};
constexpr Token solid[] = {HEADER, IL_MOV, out, c(18), IL_END};

constexpr Token copy[] = {SAMPLE_UNIT_0, IL_MOV, out, r(0), IL_END};
constexpr Token copyDepth[] = {SAMPLE_UNIT_0, IL_MOV, depth, r(0), IL_END};

constexpr Token drawPixels[] = {SAMPLE_UNIT_0, IL_MAD, out, r(0), c(21), c(22), IL_END};
constexpr Token drawDepth[] = {SAMPLE_UNIT_0, IL_MAD, depth, r(0), c(21), c(22), IL_MOV, out, c(23), IL_END};

constexpr Token drawImaging[] = {SAMPLE_UNIT_0,
                                 IL_MAD, r(0), r(0), c(21), c(22),
                                 // The colour matrix, row by row
                                 IL_DP4, part(r(1)), x, r(0), c(23),
                                 IL_DP4, part(r(1)), y, r(0), c(24),
                                 IL_DP4, part(r(1)), z, r(0), c(25),
                                 IL_DP4, part(r(1)), w, r(0), c(26),
                                 IL_MAD, out, r(1), c(27), c(28),
                                 IL_END};

// Pixel maps: each channel is scaled, biased, and looked up in its own map.
constexpr Token drawMapped[] = {HEADER, sampler(0), sampler(1), sampler(2), sampler(3), sampler(4),
                                declare, coordinate(0),
                                sample(0), r(0), coordinate(0),
                                IL_MAD, r(3), r(0), c(24), c(28),
                                IL_MAD, r(2), r(0), c(23), c(27),
                                IL_MAD, r(1), r(0), c(22), c(26),
                                IL_MAD, r(0), r(0), c(21), c(25),
                                sample(1), part(r(4)), x, r(0),
                                sample(2), part(r(4)), y, r(1),
                                sample(3), part(r(4)), z, r(2),
                                sample(4), part(r(4)), w, r(3),
                                IL_MOV, out, r(4),
                                IL_END};

// clang-format on
#undef SAMPLE_UNIT_0
#undef HEADER

constexpr std::span<const Token> contextPrograms[CONTEXT_SHADER_COUNT] = {
    passThrough, accumulate, solid, scaled, scaled, added, scaled, drawPixels, drawImaging, drawMapped, drawDepth};
constexpr std::span<const Token> drawablePrograms[DRAWABLE_SHADER_COUNT] = {copy, copyDepth, solid};

void build(ContextRecord* ctx, ContextShader shader, std::span<const Token> program) {
  PixelShaderState* state = ctx->chipContext.pixelShader;
  if (!state || state->internal[shader]) return;
  auto* record = static_cast<ProgramPrivateData*>(ctx->imports.calloc(1, __TavikProgramPrivateDataSize(ctx)));
  if (!record) return;
  state->internal[shader] = record;
  for (const Token token : program) ilAppend(record->stream, ctx, token);
  __TavikCompileILProgram(ctx, nullptr, record, &record->stream);
}

void build(GLDrawable* drawable, DrawableShader shader) {
  ProgramPrivateData*& slot = drawable->chip.programs[shader];
  if (slot) return;
  const std::span<const Token> program = drawablePrograms[shader];
  auto* tokens = static_cast<Token*>(drawable->malloc(program.size_bytes()));
  auto* record = tokens ? static_cast<ProgramPrivateData*>(drawable->calloc(1, sizeof(ProgramPrivateData))) : nullptr;
  if (!record) return drawable->free(tokens);
  std::ranges::copy(program, tokens);
  const auto count = static_cast<std::uint32_t>(program.size());
  record->stream = {.count = count, .capacity = count, .tokens = tokens, .failed = false};
  slot = record;
  __TavikCompileILProgramDP(drawable, nullptr, record, &record->stream);
}

}  // namespace

ProgramPrivateData* internalShader(ContextRecord* ctx, ContextShader shader) {
  build(ctx, shader, contextPrograms[shader]);
  return ctx->chipContext.pixelShader ? ctx->chipContext.pixelShader->internal[shader] : nullptr;
}

ProgramPrivateData* internalShader(GLDrawable* drawable, DrawableShader shader) {
  build(drawable, shader);
  return drawable->chip.programs[shader];
}

extern "C" {

#define SHADER(name, routine) \
  void routine(ContextRecord* ctx) { internalShader(ctx, INTERNAL_##name); }
CONTEXT_SHADERS(SHADER)
#undef SHADER
#define SHADER(name, routine) \
  void routine(GLDrawable* drawable) { build(drawable, INTERNAL_##name); }
DRAWABLE_SHADERS(SHADER)
#undef SHADER

void __glZOXProgramNullPixelShader(ContextRecord* ctx, int clamped, int) {
  build(ctx, INTERNAL_PASS_THROUGH, clamped ? std::span<const Token>(passThroughClamped) : passThrough);
}

void __glZOXDestroyInternalShaders(ContextRecord* ctx) {
  if (!ctx->chipContext.pixelShader) return;
  for (ProgramPrivateData*& record : ctx->chipContext.pixelShader->internal)
    __TavikFPDestroyPrivateData(ctx, std::exchange(record, nullptr));
}

void __glZOXDestroyDrawablePrivateShaders(GLDrawable* drawable) {
  for (ProgramPrivateData*& slot : drawable->chip.programs) {
    ProgramPrivateData* record = std::exchange(slot, nullptr);
    if (!record) continue;
    releaseMicrocode(record->shader);
    drawable->free(record->stream.tokens);
    drawable->free(record);
  }
}
}
