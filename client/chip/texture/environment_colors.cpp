// The constant colours of the texture environments, which fixed-function fragment programs read.
#include <algorithm>
#include <bit>

#include "client/chip/fragments/pixel_state.h"
#include "client/context/context.h"
#include "client/shaders/fragment/compile/constants.h"
#include "client/state/stages.h"

extern "C" {

void __TavikUpdateEnvColorState(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  // These registers hold the program's constants.
  if (fragmentStageProgrammed(ctx)) return;
  // Updates all units: one that is enabled later finds its colour here.
  const int units = std::min(ctx->limits.textureUnits, 8);
  for (int unit = 0; unit < units; unit++) {
    const float* color = ctx->attribs.texture.unit[unit].env.color;
    std::uint32_t* words = &chip.shadow[REG_PROGRAM_CONSTANTS + 16 * static_cast<std::uint32_t>(unit)];
    for (int i = 0; i < 4; i++)
      words[i] = chip.flags & CHIP_QUISK ? std::bit_cast<std::uint32_t>(color[i])
                                         : FloatToS16E7(std::bit_cast<std::uint32_t>(color[i]));
  }
  chip.shadow.hwDirty |= HW_CONSTANT_COLORS;
}
}
