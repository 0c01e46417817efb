// Programs on the chip. Each context translates for itself, as a translation belongs to the context's store and
// constants; what it has made of programs that are gone or linked anew it drops when it takes up another.
#include <algorithm>
#include <bit>
#include <cstring>

#include "client/chip/hook_routines.h"
#include "client/chip/stream_control.h"
#include "client/core/optional.h"
#include "client/shaders/fragment/constants.h"
#include "client/shaders/fragment/pixel_shader.h"
#include "client/shaders/fragment/pixel_shader_state.h"
#include "client/shaders/fragment/program.h"
#include "client/shaders/programs/built_ins.h"
#include "client/shaders/programs/objects.h"
#include "client/shaders/programs/program_inputs.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex/il_program.h"
#include "client/state/shared_objects.h"

struct GLSLChipProgramData {
  GLuint handle;
  std::uint64_t generation;
  static constexpr int untranslated = 14;
  int vertexResult = untranslated, fragmentResult = untranslated;  // 0: it runs on the chip
  VaryingSets varyings;
  VaryingRouting routing;  // that the vertex program was translated for, if it has no fragment shader beside it
  ILVertexProgram vertex = {};
  ProgramPrivateData* fragment = nullptr;
};

struct GLSLChipPrograms {
  std::vector<std::unique_ptr<GLSLChipProgramData>> made;
  GLSLChipProgramData* current = nullptr;
  std::uint64_t interpreted = 0;  // the link whose fragment program the interpreter has
};

namespace {

// By the translators' results; "%" is the stage.
constexpr const char* outcomes[] = {
    " The GLSL % shader will run in hardware.",
    " Internal GLSL % shader to hardware conversion failure.",
    " The GLSL % shader will run in software - unsupported language element used.",
    " The GLSL % shader will run in software - available hardware resources exceeded.",
    " The GLSL % shader will run in software - available number of temporary registers exceeded.",
    " The GLSL % shader will run in software - available number of constants exceeded.",
    " The GLSL % shader will run in software - available number of interpolants exceeded.",
    " The GLSL % shader will run in software - available number of textures exceeded.",
    " The GLSL % shader will run in software - available number of texture indirections exceeded.",
    " The GLSL % shader will run in software - available number of ALU instructions exceeded.",
    " The GLSL % shader will run in software - available number of texture instructions exceeded.",
    " The GLSL % shader will run in software - available number of flow control instructions exceeded.",
    " The GLSL % shader will run in software - available number of instructions exceeded.",
    " Internal GLSL % shader to hardware conversion failure.",
    " The GLSL % shader will run in software.",
    " The GLSL % shader will run in software due to the GLSL fragment shader running in software.",
    " The GLSL % shader will run in software - number of hardware supported vertex attributes exceeded."};

std::string outcome(int result, const char* stage) {
  std::string text = outcomes[std::clamp<int>(result, 0, std::size(outcomes) - 1)];
  return text.replace(text.find('%'), 1, stage);
}

constexpr int hardwareAttributes = 16;

void release(ContextRecord* ctx, GLSLChipProgramData& data) {
  __TavikReleaseILVS(ctx, &data.vertex);
  if (ctx->vertexPrograms.currentIl == &data.vertex) ctx->vertexPrograms.currentIl = nullptr;
  if (data.fragment) __TavikFPDestroyPrivateData(ctx, data.fragment);
  data.fragment = nullptr;
}

void translateFragment(ContextRecord* ctx, const GLSLProgramObject& program, GLSLChipProgramData& data) {
  const auto& tokens = program.link.stage[SH_FRAGMENT].tokens;
  if (data.fragment) __TavikFPDestroyPrivateData(ctx, data.fragment);
  data.fragment = static_cast<ProgramPrivateData*>(ctx->imports.calloc(1, sizeof(ProgramPrivateData)));
  if (!data.fragment) {
    data.fragmentResult = FS_NO_MEMORY;
    return;
  }
  ProgramPrivateData& record = *data.fragment;
  for (const std::uint32_t token : tokens) ilAppend(record.stream, ctx, token);
  record.options = targetOption(ctx);
  if (program.has(SH_VERTEX)) record.scan.vertexSets = varyingUse(program.link.stage[SH_VERTEX].tokens).named;
  const PixelShaderState* const state = ctx->chipContext.pixelShader;
  data.fragmentResult =
      translateLayout(ctx, record, record.shader, ctx->chipContext.flags & CHIP_QUISK, state && state->stippled);
}

void translateVertex(ContextRecord* ctx, const GLSLProgramObject& program, GLSLChipProgramData& data) {
  const GLSLLinkInterface::Stage& stage = program.link.stage[SH_VERTEX];
  if (!ctx->options.hardwareTransform) return;
  if (program.link.attributes.size() > hardwareAttributes) return;
  if (stage.registers > static_cast<int>(vsConstants)) {
    data.vertexResult = VS_CONSTANTS;
    return;
  }
  if (program.has(SH_FRAGMENT)) {
    data.varyings =
        assignVaryingSets(linkedVaryings(varyingUse(stage.tokens), varyingUse(program.link.stage[SH_FRAGMENT].tokens)));
    data.vertex.varyings = &data.varyings;
  }
  data.routing = varyingRouting(ctx);
  data.vertex.stream.tokens = const_cast<std::uint32_t*>(stage.tokens.data());
  data.vertex.stream.count = static_cast<std::uint32_t>(stage.tokens.size());
  data.vertex.constantCount = static_cast<std::uint32_t>(stage.registers);
  data.vertexResult = __TavikCompileILVS(ctx, &data.vertex);
}

// The context's own translation, made if there is none.
GLSLChipProgramData* translationOf(ContextRecord* ctx, const GLSLProgramObject& program) {
  if (!ctx->glsl.chipPrograms) ctx->glsl.chipPrograms = new (std::nothrow) GLSLChipPrograms();
  if (!ctx->glsl.chipPrograms) return nullptr;
  auto& made = ctx->glsl.chipPrograms->made;
  const auto isStale = [ctx](const std::unique_ptr<GLSLChipProgramData>& data) {
    const GLSLProgramObject* const owner = findProgram(ctx, data->handle);
    return !owner || owner->generation != data->generation;
  };
  std::erase_if(made, [&](const std::unique_ptr<GLSLChipProgramData>& data) {
    if (!isStale(data)) return false;
    if (ctx->glsl.chipPrograms->current == data.get()) ctx->glsl.chipPrograms->current = nullptr;
    return release(ctx, *data), true;
  });
  for (const auto& data : made)
    if (data->handle == program.handle) return data.get();
  auto data = std::make_unique<GLSLChipProgramData>();
  data->handle = program.handle;
  data->generation = program.generation;
  if (program.has(SH_FRAGMENT)) translateFragment(ctx, program, *data);
  if (program.has(SH_VERTEX)) translateVertex(ctx, program, *data);
  return made.emplace_back(std::move(data)).get();
}

void __TavikGLSLLinkMessages(const ContextRecord* ctx, GLSLProgramObject& program, const GLSLChipProgramData* data) {
  __glslZOXGetLinkInfoLog(&program);
  const GLSLLinkInterface& link = program.link;
  if (!program.linked) {
    program.infoLog += " Link failed.";
    if (link.tooManySamplers)
      program.infoLog += " Number of active samplers exceeds available texture image units.";
    else if (link.tooManyVaryings)
      program.infoLog += " Number of specified varying floats exceeds available hardware limits.";
    else if (link.stage[SH_VERTEX].registers * 4 > ctx->glsl.maxVertexUniformComponents)
      program.infoLog += " Number of vertex uniform constants exceeded.";
    else if (link.stage[SH_FRAGMENT].registers * 4 > ctx->glsl.maxFragmentUniformComponents)
      program.infoLog += " Number of fragment uniform constants exceeded.";
    else if (link.positionTwice)
      program.infoLog += " Both gl_Vertex and generic vertex attribute at index 0 are bound.";
    return;
  }
  program.infoLog += " Link successful.";
  if (!data) return;
  constexpr int becauseOfFragment = 15, tooManyAttributes = 16;
  const bool fragment = program.has(SH_FRAGMENT);
  if (program.has(SH_VERTEX))
    program.infoLog += outcome(fragment && !data->vertexResult && data->fragmentResult ? becauseOfFragment
                               : link.attributes.size() > hardwareAttributes           ? tooManyAttributes
                                                                                       : data->vertexResult,
                               "vertex");
  if (fragment) program.infoLog += outcome(data->fragmentResult, "fragment");
}

// Uniforms and built-in values, register by register, for the chip and the interpreter.
void loadVertexConstants(ContextRecord* ctx, GLSLProgramObject& program, GLSLChipProgramData& data) {
  loadBuiltInUniforms(ctx, &program);
  const std::vector<UniformRegister>& store = program.store[SH_VERTEX];
  for (std::size_t i = 0; i < store.size(); ++i) {
    const UniformRegister& r = store[i];
    const bool ownConstant =
        data.vertex.compiledProgram && i < vsConstants && data.vertex.compiledProgram->constants[i].defined;
    if (ownConstant) continue;
    __glSetILConstFloat(ctx, ctx->soft.il.vertex, static_cast<int>(i), r[0], r[1], r[2], r[3]);
    if (i < vsConstants) std::ranges::copy(r, data.vertex.constants[i]);
  }
}

void loadFragmentConstants(ContextRecord* ctx, GLSLProgramObject& program, GLSLChipProgramData& data) {
  loadBuiltInUniforms(ctx, &program);
  const std::vector<UniformRegister>& store = program.store[SH_FRAGMENT];
  for (std::size_t i = 0; i < store.size(); ++i) {
    const auto value = [&](std::size_t c) { return std::bit_cast<float>(store[i][c]); };
    if (data.fragment && i < fragmentConstants && data.fragment->scan.defined[i]) continue;
    __TavikILFSLoadExternalConstantFloat(ctx, data.fragment ? &data.fragment->scan : nullptr,
                                         data.fragment ? &data.fragment->work : nullptr, data.fragment ? 1 : 0,
                                         static_cast<unsigned>(i), value(0), value(1), value(2), value(3));
  }
}

GLSLChipProgramData* currentData(const ContextRecord* ctx) {
  return ctx->glsl.currentProgram && ctx->glsl.chipPrograms ? ctx->glsl.chipPrograms->current : nullptr;
}

// Null: the processor transforms.
GLSLChipProgramData* vertexDataOnChip(const ContextRecord* ctx) {
  const bool fragmentRefused = ctx->glsl.fragmentShader && !fragmentStageRunsOnChip(ctx);
  return vertexStageRunsOnChip(ctx) && !fragmentRefused ? currentData(ctx) : nullptr;
}

// An ARB program behind the vertex shader takes fog and position where it has room for them.
bool routingChanged(const ContextRecord* ctx, const VaryingRouting& old) {
  const VaryingRouting now = varyingRouting(ctx);
  return !ctx->glsl.fragmentShader && (now.fog != old.fog || now.fogSet != old.fogSet || now.position != old.position ||
                                       now.positionSet != old.positionSet);
}

// The lookups name texture units, which the application may have changed.
void __TavikGLSLApplySamplerUnits(ContextRecord* ctx, GLSLProgramObject& program, GLSLChipProgramData& data) {
  GLSLLinkInterface& link = program.link;
  if (!link.samplersChanged) return;
  link.samplersChanged = false;
  const auto exists = [=](int unit) { return unit >= 0 && unit < ctx->limits.textureImageUnits; };
  if (!std::ranges::all_of(link.samplerUnits, exists) ||
      ShConfigureSamplers(link.linker, static_cast<unsigned>(link.samplerUnits.size()), link.samplerUnits.data()))
    return;
  ctx->glsl.chipPrograms->interpreted = 0;
  __glslZOXSetupFragmentShaderData(ctx, &program);
  translateFragment(ctx, program, data);
  __glslZOXSetupFragmentShaderDerivedState(ctx);
}

}  // namespace

bool vertexStageRunsOnChip(const ContextRecord* ctx) {
  const GLSLChipProgramData* const data = currentData(ctx);
  // Behind it, fixed-function fog would take the coordinate for a finished factor.
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  const bool fixedFog = !ctx->glsl.fragmentShader && enabled[ENABLE_FOG_IN_EFFECT] && !enabled[ENABLE_FRAGMENT_PROGRAM];
  return data && !data->vertexResult && !fixedFog;
}

bool fragmentStageRunsOnChip(const ContextRecord* ctx) {
  const GLSLChipProgramData* const data = currentData(ctx);
  return data && !data->fragmentResult;
}

void refreshProgramInUse(ContextRecord* ctx) {
  GLSLChipProgramData* const data = currentData(ctx);
  if (!data) return;
  GLSLProgramObject& program = *ctx->glsl.currentProgram;
  if (program.link.samplersChanged) {
    const SharedObjects shared(ctx);
    __TavikGLSLApplySamplerUnits(ctx, program, *data);
  }
  if (program.link.builtIns.empty() || !ctx->dirty.stateChanged) return;
  if (program.has(SH_VERTEX)) queueGroup(ctx, DIRTY_VERTEX_PROGRAM);
  if (program.has(SH_FRAGMENT)) queueGroup(ctx, DIRTY_FRAGMENT_PROGRAM);
}

extern "C" {

void __TavikGLSLLinkProgram(ContextRecord* ctx, GLSLProgramObject* program) {
  __glslZOXLinkShaders(ctx, program);
  GLSLChipProgramData* data = nullptr;
  if (program->linked) {
    if (program->has(SH_FRAGMENT)) __glslZOXSetupFragmentShaderData(ctx, program);
    data = translationOf(ctx, *program);
  }
  __TavikGLSLLinkMessages(ctx, *program, data);
}

void __TavikGLSLUseProgramObject(ContextRecord* ctx, GLSLProgramObject* program) {
  GLSLChipProgramData* const data = program ? translationOf(ctx, *program) : nullptr;
  if (ctx->glsl.chipPrograms) ctx->glsl.chipPrograms->current = data;
  if (PixelShaderState* const pixel = ctx->chipContext.pixelShader) {
    pixel->currentProgram = data && data->fragment && !data->fragmentResult ? &data->fragment->shader : nullptr;
    pixel->current = nullptr;
  }
  __glMarkAllStateDirty(ctx);
}

void __TavikGLSLValidateProgram(ContextRecord* ctx, GLSLProgramObject* program) {
  __glslZOXValidateProgram(ctx, program);
}

void __TavikGLSLVertexShaderUpdateVertexFormat(ContextRecord* ctx) {
  const GLSLChipProgramData* const data = vertexDataOnChip(ctx);
  if (!data) return;
  loadProgramFormat(ctx, programInputs(*ctx->glsl.currentProgram), *data->vertex.compiledProgram);
}

void __TavikGLSLVertexShaderUpdateState(ContextRecord* ctx) {
  GLSLChipProgramData* const data = currentData(ctx);
  if (!data) return;
  const SharedObjects shared(ctx);
  if (vertexStageRunsOnChip(ctx) && routingChanged(ctx, data->routing))
    translateVertex(ctx, *ctx->glsl.currentProgram, *data);
  loadVertexConstants(ctx, *ctx->glsl.currentProgram, *data);
  if (!vertexDataOnChip(ctx)) {
    if (!ctx->path.softwareTransform && ctx->chip.puntTCL) ctx->chip.puntTCL(ctx);
    return;
  }
  __TavikActivateILVS(ctx, &data->vertex, data->vertex.compiledProgram->inputVectorCount);
  __TavikGLSLVertexShaderUpdateVertexFormat(ctx);
}

void __TavikGLSLVertexShaderWriteData(ContextRecord* ctx) {
  if (GLSLChipProgramData* const data = vertexDataOnChip(ctx)) __TavikLoadILVS(ctx, &data->vertex);
}

int __TavikGLSLFSCompileCurrentShader(ContextRecord* ctx) {
  GLSLChipProgramData* const data = currentData(ctx);
  if (!data || !ctx->glsl.fragmentShader) return 0;
  const SharedObjects shared(ctx);
  GLSLProgramObject& program = *ctx->glsl.currentProgram;
  __TavikGLSLApplySamplerUnits(ctx, program, *data);
  if (data->fragment && data->fragment->shader.recompile) translateFragment(ctx, program, *data);
  // The processor runs the program where the chip cannot draw. Its tokens may lie where those of another one did.
  const std::span<const std::uint32_t> tokens = program.link.stage[SH_FRAGMENT].tokens;
  std::uint64_t& interpreted = ctx->glsl.chipPrograms->interpreted;
  if (ILVirtualMachine* const machine = ctx->soft.il.fragment;
      machine && (machine->tokens != tokens.data() || interpreted != program.generation)) {
    __glBindILProgram(machine, tokens);
    interpreted = program.generation;
  }
  loadFragmentConstants(ctx, program, *data);
  if (!data->fragment || data->fragmentResult) return 0;
  __TavikActivateILProgram(ctx, data->fragment);
  return 1;
}

void __TavikGLSLRecompileShaders(ContextRecord* ctx) {
  if (!ctx->glsl.chipPrograms) return;
  for (const auto& data : ctx->glsl.chipPrograms->made)
    if (data->fragment) data->fragment->shader.recompile = true;
}

void __TavikGLSLFSLoadParameters(ContextRecord* ctx, int) {
  if (GLSLChipProgramData* const data = currentData(ctx)) {
    const SharedObjects shared(ctx);
    loadFragmentConstants(ctx, *ctx->glsl.currentProgram, *data);
  }
}

void __TavikGLSLFreePrograms(ContextRecord* ctx) {
  if (!ctx->glsl.chipPrograms) return;
  for (const auto& data : ctx->glsl.chipPrograms->made) release(ctx, *data);
  delete ctx->glsl.chipPrograms;
  ctx->glsl.chipPrograms = nullptr;
}

}  // extern "C"
