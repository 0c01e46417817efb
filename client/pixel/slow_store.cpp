// Pixels of an image that go through texturing, fog or a fragment program, as GL has it: with the coordinates of the
// raster position.
#include <algorithm>
#include <array>

#include "client/context/context.h"
#include "client/context/pixel/pixel_procs.h"
#include "client/context/swrast/fragment_record.h"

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

}  // namespace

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
