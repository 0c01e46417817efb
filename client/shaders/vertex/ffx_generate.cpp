// Writes the program that the present state needs, step by step.
#include <bit>

#include "client/shaders/vertex/ffx_cache.h"
#include "client/shaders/vertex/ffx_writer.h"
#include "client/shaders/vertex/optimizer.h"
#include "client/state/stages.h"

namespace {

constexpr int primaryColor = 3, secondaryColor = 4;

// The window position, for a fragment program that reads it: the clip position in a texture set.
struct PositionCopy {
  int wanted, set;
};

PositionCopy positionCopy(const ContextRecord* ctx) {
  const VaryingRouting routing = varyingRouting(ctx);
  return {routing.position, routing.position ? routing.positionSet : 0};
}

void takeInputs(FfxProgram* program) {
  const ContextRecord* ctx = program->context;
  const StreamControlList& streams = ctx->chipContext.streams;
  const bool arrays = ctx->chipContext.path.vertexFeed != FEED_INLINE;
  std::copy_n(arrays ? streams.arrayStreamOf : streams.streamOf, FFX_INPUTS, program->inputs);
  // An inline vertex has the fog coordinate and the shininess of both sides in one vector: y, z and w.
  std::int32_t& fog = program->inputs[FFX_IN_FOG];
  std::int32_t& shininess = program->inputs[FFX_IN_SHININESS];
  if (!arrays) fog = shininess = std::max(fog, shininess);
  program->inputs[FFX_IN_FOG_COMPONENT] = fog >= 0 ? 1 : -1;
}

void transformPosition(FfxProgram* program) {
  const ContextRecord* ctx = program->context;
  const FfxState& state = ctx->vertexPrograms.ffx;
  const auto [copy, set] = positionCopy(ctx);
  if (!ffxBlends(ctx)) {
    if (ctx->vertex.transform.modelview[0]->mvp.type == MATRIX_IDENTITY)
      FFX_CopyPosition(program, copy, set);
    else
      FFX_TransformVertexModelToClip(program, copy, set);
    if (state.transformsNormal) FFX_TransformNormalModelToEye(program);
    return;
  }
  const TransformPath& path = ctx->chipContext.path;
  const int* sources = ctx->vertex.transform.vertexUnitStream;
  const int count = static_cast<int>(path.blendWeights), sumUnity = ctx->attribs.enables.flags[ENABLE_WEIGHT_SUM_UNITY];
  FFX_BlendWeightVector(program, count, sumUnity);
  if (path.eyeNeeded) {
    FFX_BlendVertexEye(program, sources, count, sumUnity, path.blendUnits == 2);
    FFX_TransformVertexEyeToClip(program, copy, set);
  } else {
    FFX_BlendVertex(program, sources, count, sumUnity, copy, set);
  }
  if (state.transformsNormal) FFX_BlendNormalEye(program, sources, count, sumUnity);
}

void passTextures(FfxProgram* program) {
  const ContextRecord* ctx = program->context;
  const FfxState& state = ctx->vertexPrograms.ffx;
  const bool programmable = fragmentStageProgrammed(ctx);
  for (int i = 0; i < state.activeUnitCount; ++i) {
    const int unit = state.activeUnits[i];
    if (!programmable && !ctx->texture.unit[unit].enabled) continue;
    FFX_Texture(program, unit, 0, unit, state.textureMatrices >> unit & 1, unit,
                (ctx->vertexPrograms.ffxKey.texture[unit] & FFX_TEXTURE_MODES) >> 2);
  }
}

void light(FfxProgram* program) {
  const ContextRecord* ctx = program->context;
  const FfxState& state = ctx->vertexPrograms.ffx;
  std::uint32_t lights = 0;
  for (int i = 0; i < lightCount; ++i)
    if (ctx->attribs.enables.lightEnables >> i & 1 && state.lights[i].inUse()) lights |= 1u << i;
  FFX_StartLighting(program);
  const int count = std::popcount(lights);
  for (bool first = true; lights; lights &= lights - 1, first = false) {
    const int i = std::countr_zero(lights);
    const bool last = !(lights & (lights - 1));
    const FfxLight& derived = state.lights[i];
    if (ffxLightsLocally(ctx->attribs.lighting.lights[i]))
      FFX_LocalLight(program, i, first, last, derived.attenuated, derived.constantOnly, derived.wIsOne, derived.ambient,
                     derived.diffuse, derived.specular);
    else
      FFX_InfiniteLight(program, i, first, last, derived.ambient, derived.diffuse, derived.specular);
  }
  FFX_EndLighting(program, count);
}

// For the fragment stage, when it works the fog out.
void passFogCoordinate(FfxProgram* program) {
  const ContextRecord* ctx = program->context;
  const std::uint8_t fixed = ctx->vertexPrograms.ffxKey.fogRouting;
  const VaryingRouting routing = varyingRouting(ctx);
  const bool read = fragmentsReadFogCoordinate(ctx);
  if (read && program->kind == FFX_LANGUAGE)
    FFX_CopyFogCoordInterpolantNoTex(program);
  else if (read && !routing.fogInSecondary())
    FFX_CopyFogCoordInterpolant(program, routing.fogSet);
  else if (ctx->attribs.enables.flags[ENABLE_FOG_IN_EFFECT] && fixed & FFX_FOG_PER_FRAGMENT)
    FFX_CopyFogCoordInterpolant(program, fixed & FFX_FOG_SET);
}

}  // namespace

extern "C" {

int __ZOXTCLFFXInitDerivedState(ContextRecord* ctx) {
  FfxState& state = ctx->vertexPrograms.ffx;
  const EnableFlags& flags = ctx->attribs.enables.flags;
  const bool lighting = flags[ENABLE_LIGHTING], arrays = ctx->chipContext.path.vertexFeed != FEED_INLINE;
  const std::uint32_t lights = lighting ? ctx->attribs.enables.lightEnables : 0;
  // Inline vertices carry the whole material as inputs.
  for (std::uint32_t face = 0; face < 2; ++face) {
    for (std::uint32_t property = FFX_EMISSION; property <= FFX_SPECULAR; ++property)
      state.sources[face][property] =
          arrays ? state.materialSources >> (16 * face + 4 * property) & 15 : 4 * face + property;
    state.sources[face][FFX_SHININESS] = face + (arrays ? 2 : 0);
  }
  const bool texgen = ffxTexgenNeedsNormal(ctx);
  state.normalizes = flags[ENABLE_NORMALIZE] && (texgen || lights);
  state.transformsNormal = texgen || (lighting && !state.objectSpace);
  return lighting && !state.objectSpace;
}

FfxProgram* __ZOXTCLFFXGenerateProgram(ContextRecord* ctx, std::uint32_t kind, std::uint32_t* outputWord,
                                       std::uint32_t* constantCount, FfxConstantMap* constants) {
  const FfxState& state = ctx->vertexPrograms.ffx;
  const EnableFlags& flags = ctx->attribs.enables.flags;
  const std::uint32_t emulation = ctx->chipContext.path.emulationMode;
  FfxProgram* program = FFX_StartProgram(ctx, kind, emulation == 1 && state.activeUnitCount && state.divideTexCoords);
  if (!program) return nullptr;
  ctx->chip.ffx.setupOutputMap(ctx, program, 0, outputWord);
  takeInputs(program);
  *constantCount = ffxAssignConstantSlots(ctx, program->constants, constants);

  transformPosition(program);
  if (state.normalizes)
    FFX_UnitNormal(program);
  else if (state.rescaleNormal)
    FFX_RescaleNormal(program);
  if (ffxFogPerVertex(ctx) && !(kind == FFX_LANGUAGE && fragmentStage(ctx) == FragmentStage::arb)) ffxFog(program);
  passTextures(program);
  if (flags[ENABLE_LIGHTING]) {
    light(program);
  } else {
    FFX_CopyColor(program, primaryColor, 0, 0);
    if (readsSecondaryColor(ctx->attribs.enables.flags)) FFX_CopyColor(program, secondaryColor, 1, 0);
  }
  // Primitives that are drawn with a size for each vertex need one, whatever it depends on. A size that the vertex
  // format does not name would take the place of the colour.
  if (emulation == 2 && ctx->chipContext.path.pointSizeOutput)
    FFX_PointSprite(program, ctx->attribs.point.attenuated ? 2 : 4, 0);
  passFogCoordinate(program);
  if (FFX_EndProgram(program) == FFX_TOO_LONG) ctx->vertexPrograms.ffx.tooLong = true;
  return program;
}

int __ZOXTCLFFXPostOptimizeProgram(ContextRecord* ctx, FfxCacheEntry* entry, PvsOptimizerRecord* optimizer,
                                   int instructionSize) {
  FfxProgram& program = *entry->program;
  if (!optimizer || !program.instructions || instructionSize != sizeof(PvsInstruction)) return 0;
  // There is room for as many instructions as before: a program that would grow is left as it is.
  auto* output = static_cast<PvsInstruction*>(ctx->imports.calloc(program.instructionCount, sizeof(PvsInstruction)));
  if (!output) return 0;
  std::uint32_t count = 0, position = 0, lastInput = 0, temporaries = 0;
  optimizer->input = program.instructions;
  optimizer->inputCount = program.instructionCount;
  optimizer->output = output;
  optimizer->outputCapacity = program.instructionCount;
  optimizer->outputCount = &count;
  optimizer->positionProgram = nullptr;
  optimizer->positionProgramCount = nullptr;
  optimizer->positionIndex = &position;
  optimizer->inputReadIndex = &lastInput;
  optimizer->temporariesCount = &temporaries;
  const bool done = PvsOptimize(optimizer) == PVS_OPT_OK;
  if (done) {
    std::copy_n(output, count, program.instructions);
    program.instructionCount = count;
    entry->positionInstruction = position;
    entry->lastInputInstruction = lastInput;
    entry->temporaries = temporaries;
  }
  ctx->imports.free(output);
  return done;
}
}
