// Pixels of an image that go through texturing, fog or a fragment program, as GL has it: with the coordinates of the
// raster position.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "client/context/context.h"
#include "client/context/pixel/pixel_procs.h"
#include "client/context/state/shared_objects.h"
#include "client/context/swrast/fragment_record.h"
#include "client/pixel/buffer_scale.h"
#include "client/pixel/texture_factors.h"
#include "client/texture/image_steps.h"

namespace {

void setOutputs(const ContextRecord* ctx, FragmentRecord& fragment) {
  for (int i = 0; i < 4; ++i)
    if (ctx->procs.drawBufferRecord[i]) std::copy_n(fragment.colour, 4, fragment.outputColour[i]);
}

void fillInputs(const ContextRecord* ctx, FragmentRecord& fragment) {
  const SoftwareVertex& position = ctx->attribs.current.rasterPosition;
  fragment.w = position.window[3];
  fragment.fog = position.fogCoord;
  const unsigned sets = std::min(unsigned(ctx->limits.textureCoords), fragmentSets);
  for (unsigned i = 0; i < sets; ++i) {
    fragment.texS[i] = position.texture[i][0];
    fragment.texT[i] = position.texture[i][1];
    fragment.texR[i] = position.texture[i][2];
    fragment.texQ[i] = position.texture[i][3];
  }
  for (unsigned i = 0; i < fragmentSets; ++i) {
    const float* generic = position.texture[softwareVertexSets + i];
    fragment.genericX[i] = generic[0];
    fragment.genericY[i] = generic[1];
    fragment.genericZ[i] = generic[2];
    fragment.genericW[i] = generic[3];
  }
}

void applyTextures(ContextRecord* ctx, FragmentRecord& fragment) {
  ColorBufferRecord* buffer = ctx->procs.drawBufferRecord[0];
  std::int32_t& activeUnit = ctx->attribs.texture.activeUnit;
  const std::int32_t saved = activeUnit;
  const int units = std::min(ctx->limits.textureUnits, int(std::size(ctx->procs.textureFragment)));
  // A combiner may read the colours as they came and the textures of all units.
  const auto primary = std::to_array(fragment.colour);
  SpanRecord& span = ctx->soft.span;
  span.textured = {0, primary.data(), fragment.secondaryColour};
  for (int unit = 0; unit < units; ++unit)
    for (int c = 0; c < 4; ++c) {
      span.texStart[c][unit] = ctx->attribs.current.rasterPosition.texture[unit][c];
      span.texXStep[c][unit] = span.texYStep[c][unit] = 0;
    }
  for (int unit = 0; unit < units; ++unit) {
    if (!ctx->texture.unit[unit].enabled) continue;
    if (!ctx->procs.textureFragment[unit]) __glGenericPickTextureProcs(ctx);
    const float* coordinates = ctx->attribs.current.rasterPosition.texture[unit];
    const float scale = coordinates[3] != 0 ? 1 / coordinates[3] : 0;
    activeUnit = unit;
    if (ctx->procs.textureFragment[unit])
      ctx->procs.textureFragment[unit](ctx, buffer, fragment.colour, coordinates[0] * scale, coordinates[1] * scale,
                                       coordinates[2] * scale, 1);
  }
  activeUnit = saved;
  if (!(ctx->misc.fixedFragmentKey & KEY_COLOR_SUM) || !buffer) return;  // lighting may want it too
  for (int c = 0; c < 3; ++c)
    fragment.colour[c] = std::min(fragment.colour[c] + fragment.secondaryColour[c], buffer->scale[c]);
}

using Color = std::array<float, 4>;

Color textured(ContextRecord* ctx, const Color& color) {
  const float* scale = bufferScale(ctx);
  FragmentRecord fragment{};
  for (unsigned c = 0; c < 4; ++c) fragment.colour[c] = color[c] * scale[c];
  applyTextures(ctx, fragment);
  Color result;
  for (unsigned c = 0; c < 4; ++c) result[c] = fragment.colour[c] / scale[c];
  return result;
}

}  // namespace

// Asks the environments themselves: what they make of the two darkest colours tells the factors, and other colours
// whether there is more to it, such as a limit on the way or a channel that depends on another. The buffer has white as
// its limit too, but fog comes first.
std::optional<TextureFactors> textureFactors(ContextRecord* ctx) {
  TextureFactors factors;
  const auto isTextured = [](const TextureUnitBinding& unit) { return unit.enabled; };
  if (std::none_of(std::begin(ctx->texture.unit), std::end(ctx->texture.unit), isTextured)) return factors;
  const SharedObjects shared(ctx);
  for (const TextureUnitBinding& unit : ctx->texture.unit)
    if (unit.enabled && unit.current) takeFromChip(ctx, unit.current);
  constexpr int grays = 16;
  constexpr float dark = 1.0f / grays;
  const Color darkest = textured(ctx, {}), next = textured(ctx, {dark, dark, dark, dark});
  for (unsigned c = 0; c < 4; ++c) factors.scale[c] = (next[c] - darkest[c]) / dark, factors.bias[c] = darkest[c];
  const float limit = ctx->attribs.enables.flags[ENABLE_FOG_IN_EFFECT] ? std::numeric_limits<float>::infinity() : 1;
  const auto foretells = [&](const Color& color) {
    constexpr float tolerance = 1.0f / 1024;
    const Color result = textured(ctx, color);
    for (unsigned c = 0; c < 4; ++c)
      if (!(std::fabs(std::min(color[c] * factors.scale[c] + factors.bias[c], limit) - result[c]) < tolerance))
        return false;
    return true;
  };
  for (int i = 2; i <= grays; ++i) {
    const float gray = float(i) * dark;
    if (!foretells({gray, gray, gray, gray})) return std::nullopt;
  }
  for (unsigned c = 0; c < 4; ++c) {
    Color one{};
    one[c] = 1;
    if (!foretells(one)) return std::nullopt;
  }
  return factors;
}

extern "C" void __glSlowDrawPixelsStore(ContextRecord* ctx, FragmentRecord* incoming) {
  FragmentRecord fragment = *incoming;
  if (ctx->fragmentPrograms.softwareShader && ctx->soft.il.fragment) {
    fillInputs(ctx, fragment);
    __glRunILFragmentShaderProgram(ctx, &fragment, IL_RUN_PIXELS);
    if (ctx->soft.il.fragment->killed) return;
  } else {
    applyTextures(ctx, fragment);
    setOutputs(ctx, fragment);
  }
  ctx->procs.fogFragment(ctx, ctx->procs.drawBufferRecord[0], &fragment, ctx->attribs.current.rasterPosition.fogCoord);
  ctx->procs.store(ctx, &fragment);
}
