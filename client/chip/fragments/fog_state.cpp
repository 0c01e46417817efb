// Fog, as a factor for each vertex or for each fragment.
#include <algorithm>
#include <bit>
#include <utility>

#include "client/chip/fragments/pixel_state.h"
#include "client/context/chip/register_fields.h"
#include "client/context/context.h"
#include "client/state/fog_factor.h"

namespace {

// The fixed-function vertex program writes the fog coordinate to a texture set, or the factor to the secondary colour.
void routeFog(ContextRecord* ctx, int set) {
  const auto wanted = static_cast<std::int8_t>(set);
  if (std::exchange(ctx->vertexPrograms.fixedFogSet, wanted) == wanted) return;
  queueGroup(ctx, DIRTY_VERTEX_PROGRAM);
  ctx->chipContext.path.formatChanged = true;
}

void setVertexFog(RegisterShadow& shadow, bool on) {
  shadow.change(REG_FOG_MODE, FOG_SOURCE, on ? FOG_OF_VERTICES : 0);
  shadow.change(REG_RASTER_SELECT, RASTER_FOG_SOURCE, on ? RASTER_FOG_OF_VERTICES : 0);
  if (!on) return;
  // GL's factor is 1 without fog, the chip's is 0: this range inverts it.
  shadow[REG_FOG_RANGE] = std::bit_cast<std::uint32_t>(-1.0f);
  shadow[REG_FOG_RANGE + 4] = std::bit_cast<std::uint32_t>(1.0f);
}

}  // namespace

extern "C" {

int __TavikDetermineFogCoordinateIndex(ContextRecord* ctx) { return fixedFogSet(ctx); }

void __TavikUpdateFogState(ContextRecord* ctx) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  shadow.hwDirty |= HW_FOG;
  if (!enabled[ENABLE_FOG_IN_EFFECT]) {
    setVertexFog(shadow, false);
    routeFog(ctx, -1);
  } else {
    const int set = __TavikDetermineFogCoordinateIndex(ctx);
    setVertexFog(shadow, set < 0);
    routeFog(ctx, set);
    for (std::uint32_t i = 0; i < 3; i++) {
      const std::uint32_t color = ctx->attribs.fog.colorBytes[i];
      shadow.change(REG_FOG_COLOR + 4 * i, 0x3FF, color << 2 | color >> 6);
    }
  }
}
}
