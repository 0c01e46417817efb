#include "client/state/stages.h"

std::uint32_t fragmentTextureSets(const ContextRecord* ctx) {
  switch (fragmentStage(ctx)) {
    case FragmentStage::glsl:
      return ctx->glsl.fragmentUnits;
    case FragmentStage::arb:
      return ctx->arbPrograms.fragmentTexCoords;
    case FragmentStage::operations:
      return ctx->fragmentPrograms.shaderUnits;
    case FragmentStage::fixed:
      break;
  }
  std::uint32_t sets = 0;
  for (int unit = 0; unit < ctx->limits.textureCoords; ++unit)
    sets |= std::uint32_t{ctx->texture.unit[unit].enabled} << unit;
  return sets;
}
