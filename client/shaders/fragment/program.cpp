#include "client/shaders/fragment/program.h"

#include <bit>
#include <utility>

#include "client/context/chip/pixel_shader_state.h"
#include "client/context/context.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/shaders/fragment/constants.h"
#include "client/shaders/fragment/psopt.h"

namespace {

// Constants 0 to 15 of the driver's own programs are known to others by their numbers.
constexpr std::uint64_t numberedConstants = 0xFFFF;

bool isStippled(const ContextRecord* ctx) {
  return ctx->chipContext.pixelShader && ctx->chipContext.pixelShader->stippled;
}

void setStream(ProgramPrivateData* record, const ILTokenStream* stream) {
  record->loaded = false;
  record->stream = *stream;
  record->shader.owner = record;
}

FSResult translate(ContextRecord* ctx, ProgramPrivateData* record) {
  return translateLayout(ctx, *record, record->shader, ctx->chipContext.flags & CHIP_QUISK, isStippled(ctx));
}

int hookResult(FSResult result) { return result == FS_OK ? 0 : result == FS_MALFORMED ? -2 : -1; }

NativeCounts countNative(const CompiledPixelShader& shader, const CompiledLayout& layout) {
  const bool quisk = shader.quiskFormat;
  return {.underLimits = layout.aluCount != 0,
          .aluInstructions = quisk ? layout.aluCount - layout.texCount : layout.aluCount,
          .texInstructions = layout.texCount,
          .texIndirections = quisk ? 1 : (layout.tavik.configuration & 7) + 1,
          .temporaries = (quisk ? layout.quisk.size : layout.tavik.size) + 1,
          .parameters = static_cast<std::uint32_t>(std::popcount(shader.usedConstants))};
}

void destroy(ContextRecord* ctx, ProgramPrivateData* record) {
  if (!record) return;
  CompiledPixelShader* shader = &record->shader;
  PixelShaderState* state = ctx->chipContext.pixelShader;
  const bool wasCurrent = state && state->current == shader;
  if (state) {
    const auto forget = [shader](CompiledPixelShader*& reference) {
      if (reference == shader) reference = nullptr;
    };
    forget(state->current);
    forget(state->currentProgram);
    forget(state->storeOwner);
    forget(state->constantsOwner);
    if (state->record == record) state->record = nullptr;
  }
  DestroyDerivedConstantList(std::exchange(shader->derivedConstants, 0));
  __TavikClearUSProgram(ctx, shader);
  ilRelease(record->stream, ctx);
  ctx->imports.free(record);
  // Whatever draws next has a shader again.
  if (wasCurrent) __TavikILProgramPixelShader(ctx, 0);
}

void loadStateConstants(ContextRecord* ctx, const ProgramPrivateData* record) {
  __TavikILFSLoadViewportScaleBias(ctx, &record->scan, &record->work);
  __TavikILFSLoadFog(ctx, &record->scan, &record->work);
  __TavikILFSLoadRectScaleShadowFail(ctx, &record->scan, &record->work);
}

}  // namespace

bool isStippledFor(const ContextRecord* ctx, const CompiledPixelShader& shader) {
  return shader.stippledFor == ctx->chipContext.stippleUnit + 1;
}

std::uint32_t fogOption(GLenum mode) {
  switch (mode) {
    case GL_LINEAR:
      return FS_FOG_LINEAR;
    case GL_EXP:
      return FS_FOG_EXP;
    case GL_EXP2:
      return FS_FOG_EXP2;
    default:
      return 0;
  }
}

std::uint32_t targetOption(const ContextRecord* ctx) {
  // Where the chip does not copy the first output into further buffers, the program does.
  return ctx->chipContext.extraTargets && __glDevice->options2 & DEVICE_SEPARATE_TARGETS ? std::uint32_t{FS_REPLICATE}
                                                                                         : 0;
}

FSResult translateLayout(ContextRecord* ctx, ProgramPrivateData& record, CompiledPixelShader& shader, bool quisk,
                         bool stippled) {
  // Tokens that were lost for want of memory leave a program that means something else.
  if (record.stream.failed) return FS_NO_MEMORY;
  const FSTranslateRequest request = {
      .tokens = record.stream.tokens,
      .tokenCount = record.stream.count,
      .options = record.options | (stippled ? std::uint32_t{FS_STIPPLED} : 0),
      .replicateMask = ctx ? (1u << ctx->chipContext.extraTargets) - 1 : 0,
      .microcodeFormat = quisk ? FS_FORMAT_QUISK : FS_FORMAT_TAVIK,
  };
  if (ctx && ctx->chipContext.stippleUnit >= 0)
    record.work.stippleSampler = static_cast<std::uint32_t>(ctx->chipContext.stippleUnit);
  if (stippled) shader.stippledFor = static_cast<std::uint8_t>(record.work.stippleSampler + 1);
  const auto attempt = [&](int alternative) {
    return __TranslateILtoTavikFS(ctx, &record.scan, &record.work, &request, &shader, alternative);
  };
  const PixelShaderState* state = ctx ? ctx->chipContext.pixelShader : nullptr;
  return state && state->asksAlternative && !attempt(1) ? FS_OK : attempt(0);
}

std::uint32_t __TavikProgramPrivateDataSize(ContextRecord*) { return sizeof(ProgramPrivateData); }

int __TavikCompileILProgram(ContextRecord* ctx, void* program, ProgramPrivateData* record,
                            const ILTokenStream* stream) {
  setStream(record, stream);
  // Both layouts were made of the old tokens.
  __TavikClearUSProgram(ctx, &record->shader);
  record->shader.stippledFor = 0;
  record->options = program ? fogOption(__glZOXFPGetFogState(ctx)) : FS_KEEP_CONSTANT_NUMBERS;
  if (record->extensionSemantics) record->options |= FS_EXACT_COORDINATES;
  record->options |= targetOption(ctx);
  record->scan.reservedSlots = program ? 0 : numberedConstants;
  record->scan.ignoreBoundTextures = !program && !record->extensionSemantics;
  record->shader.skippedConstants = 0;

  const FSResult result = translate(ctx, record);
  record->native = countNative(record->shader, record->shader.layout[isStippled(ctx)]);
  return hookResult(result);
}

int __TavikActivateILProgram(ContextRecord* ctx, ProgramPrivateData* record) {
  PixelShaderState* state = ctx->chipContext.pixelShader;
  if (!record || !state) return 0;
  CompiledPixelShader* shader = &record->shader;
  CompiledLayout& layout = shader->layout[state->stippled];
  if (!layout.aluCount || (state->stippled && !isStippledFor(ctx, *shader))) {
    translate(ctx, record);
    record->loaded = false;
  }
  // What the chip cannot run leaves the shader in place that draws had.
  if (!layout.aluCount) return 0;
  // Vertex formats that changed while no shader was in use have passed its routing by.
  const bool missedFormats = !state->current;
  state->current = state->currentProgram = shader;

  const bool quisk = ctx->chipContext.flags & CHIP_QUISK;
  if (quisk && state->record) state->record->loaded = false;
  if (!record->loaded) state->record = nullptr;
  if ((missedFormats || state->record != record) && ctx->chip.adjustPixelShaderInput)
    ctx->chip.adjustPixelShaderInput(ctx, 0);
  if (state->record != record) {
    state->record = record;
    record->loaded = true;
    layout.configurationLoaded = layout.output.routingLoaded = false;
    shader->constantsCopied = false;
  }
  loadStateConstants(ctx, record);
  __TavikLoadDerivedConstants(ctx);

  __TavikLoadPixelShaderProgram(ctx, shader);
  sendPixelShader(ctx, 0);
  return 0;
}

void __TavikFPDestroyPrivateData(ContextRecord* ctx, ProgramPrivateData* record) { destroy(ctx, record); }
void __TavikFSDestroyPrivateData(ContextRecord* ctx, ProgramPrivateData* record) { destroy(ctx, record); }

void __TavikFPInitProgramState(ContextRecord* ctx) {
  const bool extended = ctx->chipContext.flags & (CHIP_FERRON | CHIP_QUISK);
  constexpr ArbProgramLimits large = {.instructions = 1536,
                                      .nativeInstructions = 1024,
                                      .temporaries = 128,
                                      .nativeTemporaries = 64,
                                      .parameters = 64,
                                      .nativeParameters = 64,
                                      .attributes = 10,
                                      .nativeAttributes = 10,
                                      .localParameters = 64,
                                      .envParameters = 64,
                                      .aluInstructions = 1024,
                                      .texInstructions = 512,
                                      .texIndirections = 511,
                                      .nativeAluInstructions = 512,
                                      .nativeTexInstructions = 512,
                                      .nativeTexIndirections = 4};
  constexpr ArbProgramLimits small = {.instructions = 160,
                                      .nativeInstructions = 96,
                                      .temporaries = 46,
                                      .nativeTemporaries = 32,
                                      .parameters = 32,
                                      .nativeParameters = 32,
                                      .attributes = 10,
                                      .nativeAttributes = 10,
                                      .localParameters = 32,
                                      .envParameters = 32,
                                      .aluInstructions = 128,
                                      .texInstructions = 32,
                                      .texIndirections = 31,
                                      .nativeAluInstructions = 64,
                                      .nativeTexInstructions = 32,
                                      .nativeTexIndirections = 4};
  ctx->fragmentPrograms.limits = extended ? large : small;
  // It saves a third of the pairs of an ordinary shader.
  ctx->fragmentPrograms.optimiserFlags = PSOPT_DEFAULT | PSOPT_SECOND;
}

void __TavikFPFreeProgramState(ContextRecord*) {}

std::uint32_t __TavikProgramPrivateDataSizeDP(GLDrawable*) { return sizeof(ProgramPrivateData); }

int __TavikCompileILProgramDP(GLDrawable* drawable, void*, ProgramPrivateData* record, const ILTokenStream* stream) {
  setStream(record, stream);
  record->options = FS_KEEP_CONSTANT_NUMBERS;
  record->scan.reservedSlots = numberedConstants;
  return hookResult(translateLayout(nullptr, *record, record->shader, drawable->chip.quisk, false));
}

std::uint32_t* __TavikActivateILProgramDP(GLDrawable* drawable, std::uint32_t* out, ProgramPrivateData* record) {
  if (drawable->chip.quisk) return __QuiskLoadPixelShader(out, &record->shader, LAYOUT_PLAIN);
  return __TavikEmitPixelShaderRegisters(out, &record->shader.layout[LAYOUT_PLAIN],
                                         isFerron(static_cast<std::uint32_t>(__glDevice->asic.pciDeviceId)));
}

std::uint32_t* __TavikLoadILProgramVL(ContextRecord* ctx, CompiledPixelShader* shader, int extended) {
  return __TavikEmitPixelShaderRegisters(ctx->chipContext.commands.write, &shader->layout[isStippled(ctx)], extended);
}

std::uint32_t* __TavikLoadILProgramVLDP(std::uint32_t* out, CompiledPixelShader* shader, int extended) {
  return __TavikEmitPixelShaderRegisters(out, &shader->layout[LAYOUT_PLAIN], extended);
}
