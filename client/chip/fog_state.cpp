// Fog as a factor of each vertex or of each fragment, the colours of texture environments, and what the software
// transform's lighting asks of the pixel shader.
#include <algorithm>
#include <bit>
#include <utility>

#include "client/chip/pixel_state.h"
#include "client/context/context.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/shaders/fragment/constants.h"
#include "client/state/fog_factor.h"

namespace {

// The fixed-function vertex program writes the coordinate to a texture set, or the factor to the second colour.
void routeFog(ContextRecord* ctx, int set) {
  const auto wanted = static_cast<std::int8_t>(set);
  if (std::exchange(ctx->vertexPrograms.fixedFogSet, wanted) == wanted) return;
  queueGroup(ctx, DIRTY_VERTEX_PROGRAM);
  ctx->chipContext.path.formatChanged = true;
}

void setVertexFog(RegisterShadow& shadow, bool on) {
  shadow.change(REG_FOG_MODE, 7, on);
  shadow.change(REG_RASTER_SELECT, 7, on);
  if (!on) return;
  // GL's factor is 1 where there is no fog, the chip's is 0. This range turns it round.
  shadow[REG_FOG_RANGE] = std::bit_cast<std::uint32_t>(-1.0f);
  shadow[REG_FOG_RANGE + 4] = std::bit_cast<std::uint32_t>(1.0f);
}

}  // namespace

extern "C" {

int __TavikDetermineFogCoordinateIndex(ContextRecord* ctx) {
  const int units = std::min(ctx->limits.textureCoords, 8);
  for (int unit = 0; unit < units; unit++)
    if (!ctx->texture.unit[unit].current) return unit;
  return -1;
}

void __TavikUpdateFogState(ContextRecord* ctx) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  shadow.hwDirty |= HW_FOG;
  if (!enabled[ENABLE_FOG_IN_EFFECT]) {
    setVertexFog(shadow, false);
    routeFog(ctx, -1);
  } else {
    const int set = fogsEachFragment(ctx) ? __TavikDetermineFogCoordinateIndex(ctx) : -1;
    setVertexFog(shadow, set < 0);
    routeFog(ctx, set);
    for (std::uint32_t i = 0; i < 3; i++) {
      const std::uint32_t color = ctx->attribs.fog.colorBytes[i];
      shadow.change(REG_FOG_COLOR + 4 * i, 0x3FF, color << 2 | color >> 6);
    }
  }
  __TavikLoadCurrentPixelShader(ctx);
}

void __TavikUpdateLightingState(ContextRecord* ctx) { __TavikLoadCurrentPixelShader(ctx); }

void __TavikUpdateEnvColorState(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  // A program has its constants there.
  if (fragmentStageProgrammed(ctx)) return;
  // All of them: a unit that comes into use later finds its colour here.
  const int units = std::min(ctx->limits.textureUnits, 8);
  for (int unit = 0; unit < units; unit++) {
    const float* color = ctx->attribs.texture.unit[unit].env.color;
    std::uint32_t* words = &chip.shadow[REG_CONSTANT_COLORS + 16 * static_cast<std::uint32_t>(unit)];
    for (int i = 0; i < 4; i++)
      words[i] = chip.flags & CHIP_QUISK ? std::bit_cast<std::uint32_t>(color[i])
                                         : FloatToS16E7(std::bit_cast<std::uint32_t>(color[i]));
  }
  chip.shadow.hwDirty |= HW_CONSTANT_COLORS;
}
}
