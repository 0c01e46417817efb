// The parts of the key that follow from lighting, fog and vertex blending.
#include "client/context/context.h"
#include "client/shaders/vertex/ffx_derived.h"

namespace {

// Packs one enabled light. Bit 0 is set whatever the light's state, so an enabled light never
// equals the 0 that stands for a disabled one. The colour modes take two bits apiece from bits 1,
// 3 and 5, and have to stay below 4. With ambient 1, diffuse 2, specular 0 and no flags the word
// is 1 | 2 | 16 = 19.
std::uint16_t lightWord(const LightRecord& record, const FfxLight& light) {
  unsigned word = 1;
  const auto flag = [&](bool on, unsigned bit) { word |= unsigned{on} << bit; };
  word |= unsigned{light.ambient} << 1 | unsigned{light.diffuse} << 3 | unsigned{light.specular} << 5;
  flag(record.eyePosition[3] != 0, 7);
  flag(light.wIsOne, 8);
  // A cutoff of 180 degrees is OpenGL's value for a light that isn't a spotlight.
  flag(record.spotCutoff != 180, 9);
  flag(record.spotExponent != 0, 10);
  flag(light.attenuated, 11);
  flag(light.constantOnly, 12);
  return static_cast<std::uint16_t>(word);
}

}  // namespace

bool ffxFogPerVertex(const ContextRecord* ctx) {
  return ctx->attribs.enables.flags[ENABLE_FOG_IN_EFFECT] &&
         !(ctx->vertexPrograms.ffxKey.fogRouting & FFX_FOG_PER_FRAGMENT);
}

// A spotlight counts as local even when its w is 0, since the cone is computed in FFX_LocalLight
// and not in FFX_InfiniteLight.
bool ffxLightsLocally(const LightRecord& light) { return light.eyePosition[3] != 0 || light.spotCutoff != 180; }

// The enable alone isn't enough: with no blend weights in the current path, the key describes an
// unblended program.
bool ffxBlends(const ContextRecord* ctx) {
  return ctx->attribs.enables.flags[ENABLE_VERTEX_BLEND] && ctx->chipContext.path.blendWeights != 0;
}

bool ffxTexgenNeedsNormal(const ContextRecord* ctx) {
  return ctx->chipContext.path.normalMap || ctx->chipContext.path.sphereMap;
}

// Fills in the parts that depend on the chosen vertex path, output registers and streams, so these
// have to be settled before the call.
void ffxCompleteKey(ContextRecord* ctx) {
  FfxProgramKey& key = ctx->vertexPrograms.ffxKey;
  const ChipContext& chip = ctx->chipContext;
  const bool arrays = chip.path.vertexFeed != FEED_INLINE;
  // Arrays and inline vertices have separate stream tables; in both, a negative entry means that
  // the input is absent.
  const std::int32_t* inputs = arrays ? chip.streams.arrayStreamOf : chip.streams.streamOf;
  const std::uint32_t colors = chip.shadow[REG_VERTEX_OUTPUT_0], sets = chip.shadow[REG_VERTEX_OUTPUT_1];
  const VaryingRouting routing = varyingRouting(ctx);
  const int* sources = ctx->vertex.transform.vertexUnitStream;

  setFfxBit(key.flags[0], FFX_MVP_IDENTITY, ctx->vertex.transform.modelview[0]->mvp.type == MATRIX_IDENTITY);
  setFfxBit(key.flags[1], FFX_EYE_COORDINATES, chip.path.eyeNeeded);  // it has constants for them
  // The set numbers below are merged with OR, so bits left from an earlier key would corrupt them.
  key.layout = 0;
  setFfxBit(key.layout, FFX_LAYOUT_SECONDARY, colors & 0x4);
  setFfxBit(key.layout, FFX_LAYOUT_BACK, colors & 0x18);
  setFfxBit(key.layout, FFX_LAYOUT_POINT_SIZE, colors & 0x10000);
  setFfxBit(key.layout, FFX_LAYOUT_FOG_COORDINATE, ctx->attribs.fog.coordinateSource == GL_FOG_COORDINATE);
  setFfxBit(key.layout, FFX_LAYOUT_ARRAYS, arrays);
  setFfxBit(key.layout, FFX_LAYOUT_NORMAL, inputs[STREAM_NORMAL] >= 0);
  setFfxBit(key.layout, FFX_LAYOUT_FOG, inputs[STREAM_FOG_COORD] >= 0 || inputs[STREAM_LIGHT_EXTRA] >= 0);
  setFfxBit(key.layout, FFX_LAYOUT_SOURCE_UNIT2, ffxBlends(ctx) && sources[2]);
  setFfxBit(key.flags[3], FFX_SOURCE_UNIT3, ffxBlends(ctx) && sources[3]);
  // The set is stored plus one, leaving 0 for no routing: fog in set 2 gives 3 << 8 = 0x300, and a
  // position in set 0 gives 1 << 12 = 0x1000.
  if (routing.fog && !routing.fogInSecondary()) key.layout |= static_cast<std::uint16_t>((routing.fogSet + 1) << 8);
  if (routing.position) key.layout |= static_cast<std::uint16_t>((routing.positionSet + 1) << 12);
  for (int unit = 0; unit < 8; ++unit) {
    setFfxBit(key.texture[unit], FFX_TEXTURE_COMPLETE, ctx->texture.unit[unit].enabled);
    // A texture unit has three bits in this register, and a nonzero value means it is output: unit
    // 2 is tested in bits 6 to 8.
    setFfxBit(key.texture[unit], FFX_TEXTURE_OUTPUT, sets >> 3 * unit & 7);
    setFfxBit(key.texture[unit], FFX_TEXTURE_INPUT, inputs[STREAM_TEX_COORDS + unit] >= 0);
  }
  const FfxState& state = ctx->vertexPrograms.ffx;
  const bool lighting = ctx->attribs.enables.flags[ENABLE_LIGHTING];
  key.objectSpace = lighting && state.objectSpace;
  // Zero when the sources don't matter, so that states differing only there share a key.
  key.materialSources = lighting && arrays ? state.materialSources : 0;
}

extern "C" {

void __ZOXTCLFFXValidateffxKeyLighting(ContextRecord* ctx) {
  FfxProgramKey& key = ctx->vertexPrograms.ffxKey;
  const FfxState& state = ctx->vertexPrograms.ffx;
  const LightingAttribs& lighting = ctx->attribs.lighting;
  const EnableFlags& flags = ctx->attribs.enables.flags;
  const bool on = flags[ENABLE_LIGHTING];
  // With lighting off the mask is empty, which makes the light words below zero whatever lights
  // the application has enabled.
  const std::uint32_t lights = on ? ctx->attribs.enables.lightEnables : 0;

  setFfxBit(key.flags[0], FFX_LOCAL_VIEWER, lighting.localViewer);
  setFfxBit(key.flags[0], FFX_RESCALE_NORMAL, state.rescaleNormal);
  // Normalization enters the key only if something reads the normal: texture generation or at
  // least one light.
  setFfxBit(key.flags[0], FFX_NORMALIZE, flags[ENABLE_NORMALIZE] && (ffxTexgenNeedsNormal(ctx) || lights));
  setFfxBit(key.flags[2], FFX_LIGHTING, on);
  setFfxBit(key.flags[2], FFX_SEPARATE_SPECULAR, on && lighting.separateSpecular);
  setFfxBit(key.flags[2], FFX_TWO_SIDE, on && lighting.twoSide);
  setFfxBit(key.flags[2], FFX_SPECULAR_OUTPUT, on && state.specularNeeded);
  if (!on) setFfxBit(key.flags[3], FFX_COPY_SECONDARY, readsSecondaryColor(ctx->attribs.enables.flags));
  for (int i = 0; i < lightCount; ++i)
    key.lights[i] = lights >> i & 1 ? lightWord(lighting.lights[i], state.lights[i]) : 0;
}

void __ZOXTCLFFXValidateffxKeyFog(ContextRecord* ctx) {
  std::uint8_t& flags = ctx->vertexPrograms.ffxKey.flags[3];
  // Cleared before the early return, so that turning fog off leaves no old mode in the key.
  flags &= ~(FFX_FOG_MODE | FFX_FOG_COORDINATE);
  if (!ffxFogPerVertex(ctx)) return;
  const FogAttribs& fog = ctx->attribs.fog;
  // The mode sits one bit up in the flags: GL_EXP gives 2, GL_EXP2 gives 4 and GL_LINEAR gives 6.
  // Other modes give 0.
  const unsigned mode = fog.mode == GL_EXP ? 1 : fog.mode == GL_EXP2 ? 2 : fog.mode == GL_LINEAR ? 3 : 0;
  flags |= static_cast<std::uint8_t>(mode << 1);
  setFfxBit(flags, FFX_FOG_COORDINATE, fog.coordinateSource == GL_FOG_COORDINATE);
}

void __ZOXTCLFFXValidateffxKeyVertexBlending(ContextRecord* ctx) {
  FfxProgramKey& key = ctx->vertexPrograms.ffxKey;
  const TransformPath& path = ctx->chipContext.path;
  const TransformState& transform = ctx->vertex.transform;
  const bool on = ffxBlends(ctx);
  setFfxBit(key.flags[0], FFX_BLENDED, on);
  // Only point attenuation survives here. ffxCompleteKey sets FFX_EYE_COORDINATES in this same
  // byte, so it has to run after this function.
  key.flags[1] &= FFX_POINT_ATTENUATION;
  setFfxBit(key.flags[2], FFX_SOURCE_UNIT1, on && transform.vertexUnitStream[1]);
  if (!on) return;
  // The weight count goes to bits 4 to 6, so 3 weights give 0x30.
  key.flags[1] |= static_cast<std::uint8_t>((path.blendWeights & 7) << 4);
  setFfxBit(key.flags[1], FFX_WEIGHT_SUM_UNITY, ctx->attribs.enables.flags[ENABLE_WEIGHT_SUM_UNITY]);
  setFfxBit(key.flags[1], FFX_TWO_VERTEX_UNITS, path.blendUnits == 2);
  setFfxBit(key.flags[1], FFX_SOURCE_UNIT0, transform.vertexUnitStream[0]);
}
}
