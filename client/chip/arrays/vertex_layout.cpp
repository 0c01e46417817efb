#include "client/chip/arrays/vertex_layout.h"

#include <bit>

#include "client/context/chip/array_streams.h"
#include "client/context/context.h"
#include "client/shaders/vertex/ffx_derived.h"
#include "client/state/stages.h"

void countBlendUnits(ContextRecord* ctx) {
  TransformPath& path = ctx->chipContext.path;
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  const TransformState& transform = ctx->vertex.transform;
  path.blendUnits = path.blendWeights = 0;
  path.blendStreams = 1;
  if (!enabled[ENABLE_VERTEX_BLEND]) return;
  path.blendUnits = static_cast<std::uint32_t>(std::popcount(transform.vertexUnitMask & 15));
  path.blendWeights = path.blendUnits - (path.blendUnits && enabled[ENABLE_WEIGHT_SUM_UNITY]);
  for (int unit = 0; unit < maxVertexUnits; unit++)
    if (transform.vertexUnitStream[unit] == 1) path.blendStreams = 2;
}

VertexLayout vertexLayout(ContextRecord* ctx) {
  countBlendUnits(ctx);
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  const TransformPath& path = ctx->chipContext.path;
  const bool lighting = enabled[ENABLE_LIGHTING];

  std::uint32_t both = INPUT_POSITION | (fragmentTextureSets(ctx) & 0xFF) * INPUT_TEX_COORDS;
  if (lighting || path.pnTessellation || path.normalMap || path.sphereMap || ctx->vertexPrograms.normalNeeded)
    both |= INPUT_NORMAL;
  if (!lighting && readsSecondaryColor(ctx->attribs.enables.flags)) both |= INPUT_SECONDARY;
  if (readsFogCoordinate(ctx)) both |= INPUT_FOG;
  if (enabled[ENABLE_VERTEX_BLEND]) {
    if (path.blendWeights) both |= INPUT_WEIGHTS;
    if (path.blendStreams > 1) both |= INPUT_SECOND_POSITION;
    if (path.blendStreams > 1 && both & INPUT_NORMAL) both |= INPUT_SECOND_NORMAL;
  }

  VertexLayout layout{both | INPUT_COLOR, both};
  if (!lighting || enabled[ENABLE_COLOR_MATERIAL]) layout.arrays |= INPUT_COLOR;
  if (lighting) {
    layout.latched |= INPUT_MATERIAL | INPUT_FOG;
    if (ctx->attribs.lighting.twoSide) layout.latched |= INPUT_BACK_MATERIAL;
  }
  return layout;
}
