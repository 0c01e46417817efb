// Which form of a vertex shader the present state needs, and its way to the chip or to the interpreter.
#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <utility>

#include "client/chip/hook_routines.h"
#include "client/core/optional.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex_programs/il_variant.h"
#include "client/state/shared_objects.h"
#include "client/vertex/software_vertex.h"

namespace {

std::uint32_t rectangleUnits(const ContextRecord* ctx) {
  if (ctx->attribs.enables.flags[ENABLE_FRAGMENT_PROGRAMMABLE] || ctx->glsl.fragmentShader) return 0;
  std::uint32_t units = 0;
  for (int unit = 0; unit < std::min(ctx->limits.textureCoords, 8); ++unit) {
    const TextureUnitBinding& binding = ctx->texture.unit[unit];
    if (binding.enabled && binding.current && binding.current->targetIndex == TEXTURE_RECTANGLE) units |= 1u << unit;
  }
  return units;
}

void freeVariant(ContextRecord* ctx, ILVertexShaderVariant& variant) {
  if (ctx->vertexPrograms.currentIl == &variant.program) ctx->vertexPrograms.currentIl = nullptr;
  if (variant.engine) __ZOXTCLVSRemoveResidentShader(ctx, variant.engine.get());
  __TavikReleaseILVS(ctx, &variant.program);
  ilRelease(variant.program.stream, ctx);
}

void freeCache(ContextRecord* ctx, void* made) {
  const std::unique_ptr<ILVSVariantCache> cache(static_cast<ILVSVariantCache*>(made));
  if (!cache) return;
  for (const auto& variant : cache->variants) freeVariant(ctx, *variant);
}

void*& privateOf(const ContextRecord* ctx, VertexShaderObject& object) {
  const std::uint32_t slot = shaderState(ctx).slot;
  if (object.privates.size() <= slot) object.privates.resize(slot + 1);
  return object.privates[slot];
}

ILVertexShaderVariant* ILVSLookupCachedShader(const ILVSVariantCache& cache, std::uint32_t key) {
  const auto found = std::ranges::find(cache.variants, key, [](const auto& variant) { return variant->key; });
  return found == cache.variants.end() ? nullptr : found->get();
}
ILVertexShaderVariant* __glZOXTCLVSCacheShader(ILVSVariantCache& cache,
                                               std::unique_ptr<ILVertexShaderVariant> variant) {
  return cache.variants.emplace_back(std::move(variant)).get();
}

ILVertexShaderVariant* __glRecompileVertexShaderProgram(ContextRecord* ctx, VertexShaderObject& object,
                                                        ILVSVariantCache& cache, std::uint32_t key) {
  auto variant = std::make_unique<ILVertexShaderVariant>();
  variant->key = key;
  ILVertexProgram& program = variant->program;
  program.computesFog = (key & VARIANT_KEY_FOG_MODE) != 0;
  if (ctx->options.ilVertexShader || !__TavikTCLVSCompileProgram(ctx, object, *variant)) {
    const bool chipMay = translateVertexShader(ctx, object, *variant) && variant->values.size() <= vsConstants &&
                         variant->inputs.complete && ctx->options.ilVertexShader;
    program.failed = !chipMay || (ctx->chip.il.compileVertex && ctx->chip.il.compileVertex(ctx, &program));
  }
  object.counts = variant->counts;
  if (program.compiledProgram)
    object.counts.instructions = static_cast<std::int32_t>(program.compiledProgram->instructionCount);
  object.optimized = !program.failed;
  return __glZOXTCLVSCacheShader(cache, std::move(variant));
}

ILVertexShaderVariant* variantOf(ContextRecord* ctx, VertexShaderObject& object) try {
  ILVSVariantCache& cache = variantCache(ctx, object);
  const std::uint32_t key = ILVSBuildKey(ctx, object);
  if (cache.current && cache.current->key == key) return cache.current;
  cache.current = ILVSLookupCachedShader(cache, key);
  if (!cache.current) cache.current = __glRecompileVertexShaderProgram(ctx, object, cache, key);
  return cache.current;
} catch (const std::bad_alloc&) {
  return nullptr;
}

void loadInterpreter(ContextRecord* ctx, const ILVertexShaderVariant& variant) {
  if (variant.engine) return;
  ILVirtualMachine* const machine = ctx->soft.il.vertex;
  for (std::size_t i = 0; i < variant.values.size(); ++i) {
    const auto word = [&](int c) { return std::bit_cast<std::uint32_t>(variant.values[i].v[c]); };
    __glSetILConstFloat(ctx, machine, static_cast<int>(i), word(0), word(1), word(2), word(3));
  }
}

// The processor fetches all constants before each draw, so it need not hear of new ones.
void installSetters(ContextRecord* ctx, bool chipRuns) {
  VertexShaderHooks& hooks = ctx->chip.vertexShader;
  hooks.setConstantScalar = chipRuns ? __glZOXTCLVSSetConstantScalarFast : __glZOXTCLVSSetSymbolNoop;
  hooks.setConstantVector = chipRuns ? __glZOXTCLVSSetConstantVectorFast : __glZOXTCLVSSetSymbolNoop;
  hooks.setConstantMatrix = chipRuns ? __glZOXTCLVSSetConstantMatrixFast : __glZOXTCLVSSetSymbolNoop;
}

}  // namespace

ILVSVariantCache& variantCache(const ContextRecord* ctx, VertexShaderObject& object) {
  void*& made = privateOf(ctx, object);
  if (!made) made = new ILVSVariantCache;
  return *static_cast<ILVSVariantCache*>(made);
}

void freeRetiredVariants(ContextRecord* ctx) {
  const VertexShaderState& state = shaderState(ctx);
  for (void* cache : std::exchange(state.table->slots[state.slot].retired, {})) freeCache(ctx, cache);
}

bool __TavikTCLVSLoadBoundConstants(ContextRecord* ctx, ILVertexShaderVariant& variant) {
  std::vector<PvsVector> values = variant.values;
  loadChangingConstants(ctx, variant.constants, values);
  const std::size_t size = values.size() * sizeof(PvsVector);
  if (!size || std::memcmp(values.data(), variant.values.data(), size) == 0) return false;
  variant.values = std::move(values);
  std::memcpy(variant.program.constants, variant.values.data(), std::min(size, sizeof variant.program.constants));
  return true;
}

std::uint32_t ILVSBuildKey(const ContextRecord* ctx, const VertexShaderObject& object) {
  const EnableFlags& flags = ctx->attribs.enables.flags;
  std::uint32_t key = 0;
  const bool sizes = !object.fromProgram || flags[ENABLE_VERTEX_PROGRAM_POINT_SIZE];
  if (object.writes(SHADER_OUT_POINT_SIZE) && sizes) key |= VARIANT_KEY_POINT_SIZE;
  const bool back = object.writes(SHADER_OUT_BACK_COLOR) || object.writes(SHADER_OUT_BACK_SECONDARY);
  if (back && flags[ENABLE_VERTEX_PROGRAM_TWO_SIDE]) key |= VARIANT_KEY_BACK_COLORS;

  const VaryingRouting routing = varyingRouting(ctx);
  const bool fogRead = ctx->glsl.fragmentShader ? ctx->glsl.readsFogCoord : flags[ENABLE_FOG_THROUGH_TEX_COORD];
  if (fogRead) {
    key |= VARIANT_KEY_FOG_PASSED | static_cast<std::uint32_t>(routing.fogSet + 1) << variantKeyFogSet;
  } else if (routing.fog) {
    const GLenum mode = ctx->attribs.fog.mode;
    key |= mode == GL_EXP ? VARIANT_KEY_FOG_EXP : mode == GL_EXP2 ? VARIANT_KEY_FOG_EXP2 : VARIANT_KEY_FOG_LINEAR;
  }
  if (routing.position) key |= static_cast<std::uint32_t>(routing.positionSet + 1) << variantKeyPositionSet;
  return key | rectangleUnits(ctx) << variantKeyRectangles;
}

ILVertexShaderVariant* variantInUse(ContextRecord* ctx) {
  if (ctx->misc.sharing) followCurrentShader(ctx);
  return variantOf(ctx, *ctx->vertexPrograms.current);
}

ProgramInputs vertexShaderInputs(ContextRecord* ctx) {
  const ILVertexShaderVariant* variant = variantInUse(ctx);
  if (!variant) return {};
  ProgramInputs inputs = variant->inputs;
  const auto& arrays = shaderState(ctx).arrays;
  for (ProgramInput& input : std::span(inputs.inputs, inputs.count)) {
    const auto array = arrays.find(input.variant);
    if (input.variant && array != arrays.end() && array->second.slot >= 0)
      input.array = ARRAY_VARIANT + array->second.slot;
  }
  return inputs;
}

void prepareVertexShader(ContextRecord* ctx) {
  if (!vertexShaderInUse(ctx) || !ctx->dirty.stateChanged) return;
  const std::uint32_t others = ctx->dirty.dirtyA & ~std::uint32_t{DIRTY_TRANSFORM | DIRTY_VERTEX_ARRAYS};
  if (others || ctx->dirty.dirtyB) queueGroup(ctx, DIRTY_VERTEX_PROGRAM);
}

bool vertexShaderRefused(ContextRecord* ctx) {
  if (!vertexShaderInUse(ctx)) return false;
  const SharedObjects shared(ctx);
  const ILVertexShaderVariant* variant = variantInUse(ctx);
  return !variant || variant->program.failed;
}

extern "C" {

void __glZOXTCLVSInitShaderState(ContextRecord* ctx) { callOptional(ctx->chip.vertexShader.initShaderLimits, ctx); }

void __glZOXTCLVSFreeShaderState(ContextRecord* ctx) {
  for (VertexShaderObject* object : shaderState(ctx).table->everyObject)
    freeCache(ctx, std::exchange(privateOf(ctx, *object), nullptr));
  freeRetiredVariants(ctx);
}

// A context makes its records when it first needs them.
void __glZOXTCLVSInitShaderProgram(ContextRecord*, VertexShaderObject*, int) {}

void __glZOXTCLVSFreeShaderProgram(ContextRecord* ctx, VertexShaderObject* object, int all) {
  if (all)
    retirePrivates(*object);
  else
    freeCache(ctx, std::exchange(privateOf(ctx, *object), nullptr));
}

void __glZOXTCLVSPreOptimizeProgram(ContextRecord*, VertexShaderObject*) {}
// A symbol that nobody reads needs no place for its values.
void __glZOXTCLVSPostOptimizeProgram(ContextRecord*, VertexShaderObject*) {}

std::uint8_t __glZOXTCLVSCompileProgram(ContextRecord* ctx, VertexShaderObject* object) {
  const ILVertexShaderVariant* variant = variantOf(ctx, *object);
  return variant && !variant->program.failed;
}

void __glZOXTCLVSUpdateShaderState(ContextRecord* ctx) {
  if (!vertexShaderInUse(ctx)) return;
  const SharedObjects shared(ctx);
  freeRetiredVariants(ctx);
  ILVertexShaderVariant* variant = variantInUse(ctx);
  const bool runs = variant && !variant->program.failed;
  installSetters(ctx, runs);
  if (!runs) return;  // the next look at what the chip can draw finds out
  ILVertexProgram& program = variant->program;
  const bool changed = __TavikTCLVSLoadBoundConstants(ctx, *variant);
  constexpr std::uint32_t valuesAlone = VERTEX_PROGRAM_CONSTANTS | VERTEX_PROGRAM_BINDING;
  const bool loaded = ctx->vertexPrograms.currentIl == &program && !(ctx->dirty.dirtyVertexProgramParts & ~valuesAlone);
  if (loaded) {
    if (changed) ctx->chip.il.loadVertexConstants(ctx, &program);
    return;
  }
  ctx->chip.il.activateVertex(ctx, &program, program.compiledProgram->inputVectorCount);
  loadProgramFormat(ctx, vertexShaderInputs(ctx), *program.compiledProgram);
}

void __TavikTCLILVSUpdateVertexFormat(ContextRecord* ctx) {
  if (!vertexShaderInUse(ctx)) return;
  const SharedObjects shared(ctx);
  const ILVertexShaderVariant* variant = variantInUse(ctx);
  if (variant && variant->program.compiledProgram)
    loadProgramFormat(ctx, vertexShaderInputs(ctx), *variant->program.compiledProgram);
}

// ---- While the processor transforms ---------------------------------------------------------------------------------

void __glZOXTCLVSLoadProgram(ContextRecord* ctx, VertexShaderObject*) {
  ILVertexShaderVariant* variant = variantInUse(ctx);
  if (!variant) return;
  __TavikTCLVSLoadBoundConstants(ctx, *variant);
  loadInterpreter(ctx, *variant);
}

void __glZOXTCLVSUpdateShaderStatePunt(ContextRecord* ctx) { __glZOXTCLVSLoadProgram(ctx, nullptr); }

void __TavikTCLILVSUpdateShaderStatePunt(ContextRecord* ctx) {
  if (!vertexShaderInUse(ctx)) return;
  const SharedObjects shared(ctx);
  __glZOXTCLVSUpdateShaderStatePunt(ctx);
}

void __glZOXTCLVSSetupProgram(ContextRecord* ctx) {
  const SharedObjects shared(ctx);
  ILVertexShaderVariant* variant = variantInUse(ctx);
  if (!variant) return;
  ILVirtualMachine& machine = *ctx->soft.il.vertex;
  const ILVertexProgram& program = variant->program;
  __glBindILProgram(&machine, program.stream.program());
  __TavikTCLVSLoadBoundConstants(ctx, *variant);
  loadInterpreter(ctx, *variant);
  machine.bindingCount =
      static_cast<std::int32_t>(std::min<std::size_t>(program.inputCount, std::size(program.inputKinds)));
  for (std::int32_t i = 0; i < machine.bindingCount; ++i)
    machine.bindings[i] = {i, IL_REG_INPUT, static_cast<std::int32_t>(program.inputKinds[i])};
  machine.bindingsValid = true;
}

// The shader's own variables travel as attributes, of which such a shader reads none.
void __glZOXTCLVSCopyVariants(ContextRecord* ctx, SoftwareVertex* vertex) {
  const SharedObjects shared(ctx);
  const ILVertexShaderVariant* variant = variantInUse(ctx);
  if (!variant) return;
  for (const ProgramInput& input : variant->inputs)
    if (input.value && input.input < std::size(vertex->attrib))
      std::copy_n(input.value, input.components, vertex->attrib[input.input]);
}

// ---- New values -----------------------------------------------------------------------------------------------------

// Constants are compared and sent with the next draw.
static void constantChanged(ContextRecord* ctx) {
  if (vertexShaderInUse(ctx)) markVertexShader(ctx, VERTEX_PROGRAM_CONSTANTS);
}
void __glZOXTCLVSSetConstantScalarFast(ContextRecord* ctx, VertexShaderObject*, VertexShaderSymbol*) {
  constantChanged(ctx);
}
void __glZOXTCLVSSetConstantVectorFast(ContextRecord* ctx, VertexShaderObject*, VertexShaderSymbol*) {
  constantChanged(ctx);
}
void __glZOXTCLVSSetConstantMatrixFast(ContextRecord* ctx, VertexShaderObject*, VertexShaderSymbol*) {
  constantChanged(ctx);
}

void __glZOXTCLVSSetSymbolNoop(ContextRecord*, VertexShaderObject*, VertexShaderSymbol*) {}

// Variants are those of the next vertex.
void __TavikTCLVSSetVariantScalarFast(ContextRecord* ctx, VertexShaderObject*, VertexShaderSymbol* symbol) {
  __TavikWriteVariant(ctx, symbol->id);
}
void __TavikTCLVSSetVariantVectorFast(ContextRecord* ctx, VertexShaderObject*, VertexShaderSymbol* symbol) {
  __TavikWriteVariant(ctx, symbol->id);
}
void __TavikTCLVSSetVariantMatrixFast(ContextRecord* ctx, VertexShaderObject*, VertexShaderSymbol* symbol) {
  __TavikWriteVariant(ctx, symbol->id);
}
}
