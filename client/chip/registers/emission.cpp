// Emits the dirty register groups, in a fixed order.
#include "client/chip/fragments/pixel_state.h"
#include "client/chip/registers/register_rows.h"
#include "client/chip/texture_units.h"
#include "client/context/chip/pixel_shader_state.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/transform_path.h"
#include "client/context/context.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/context/shaders/pixel_shader.h"

namespace {

constexpr std::uint32_t constantColorUnits = 8;
constexpr std::uint32_t rsBlockWords = 8;

using GroupWriter = std::uint32_t* (*)(ContextRecord* ctx, std::uint32_t* out);

std::uint32_t* announceHiZ(ContextRecord* ctx, std::uint32_t* out) { return announce(ctx, out, HOOK_HIZ); }

std::uint32_t* writeScissor(ContextRecord* ctx, std::uint32_t* out) {
  return ctx->chipContext.shadow.scissorWriter(ctx, out);
}

std::uint32_t* writeMultisample(ContextRecord* ctx, std::uint32_t* out) {
  GLDrawable* drawable = ctx->entry.draw;
  RegisterShadow& shadow = ctx->chipContext.shadow;
  if (drawable->chip.hooks.packetHook && drawable->multisampled()) out = announceSampleCoverage(ctx, out, 4);
  out = __TavikWriteMsPosRegisters(ctx, out, drawable);
  recordWord(ctx, out + 1, PUMP_MULTISAMPLE);
  out = writeRow(shadow, out, REG_MULTISAMPLE);
  out = writeRow(shadow, out, REG_SCREEN_DOOR);
  return __TavikWriteCmaskEnableRegistersAbort(ctx, out, shadow[REG_COLOR_CONTROL]);
}

std::uint32_t* writeVertexFormat(ContextRecord* ctx, std::uint32_t* out) {
  ChipContext& chip = ctx->chipContext;
  out = writeRow(chip.shadow, out, REG_VERTEX_ASSIGNMENT, 2);
  out = writeRow(chip.shadow, out, REG_VERTEX_SIZE);
  chip.zFill.record(ZFILL_VERTEX_OUTPUT, out, 3);
  out = writeRow(chip.shadow, out, REG_VERTEX_OUTPUT_0, 2);
  if (chip.flags & CHIP_QUISK) out = writeRow(chip.shadow, out, REG_VERTEX_OUTPUT_1_QUISK);
  // Loading a pixel shader emits the routing too, except with the option ILVertexShader.
  if ((chip.shadow.hwDirty & HW_PIXEL_STATE) && !ctx->options.ilVertexShader) return out;
  chip.zFill.record(ZFILL_RASTER_COUNT, out + 1, 1);
  out = writeRow(chip.shadow, out, REG_RASTER_COUNT);
  return writeRow(chip.shadow, out, chip.rsBlockRegister, rsBlockWords);
}

std::uint32_t* writeConstantColors(ContextRecord* ctx, std::uint32_t* out) {
  const std::uint32_t inUse = static_cast<std::uint32_t>(ctx->misc.enables.textureUnitsInUse);
  const std::uint32_t units = inUse < constantColorUnits ? inUse : constantColorUnits;
  return units ? writeRow(ctx->chipContext.shadow, out, REG_PROGRAM_CONSTANTS, 4 * units) : out;
}

std::uint32_t* writeDepthTuning(ContextRecord* ctx, std::uint32_t* out) {
  const AsicInfo& asic = __glDevice->asic;
  if (!asic.has(SUPPORT_DEPTH_CACHE)) return out;
  out = writeRow(ctx->chipContext.shadow, out, REG_DEPTH_TUNING, 5);
  return asic.has(SUPPORT_DEPTH_CACHE_2) ? writeRow(ctx->chipContext.shadow, out, REG_DEPTH_TUNING_2, 4) : out;
}

std::uint32_t* writeColorTuning(ContextRecord* ctx, std::uint32_t* out) {
  if (!__glDevice->asic.has(SUPPORT_COLOR_CACHE)) return out;
  return writeRow(ctx->chipContext.shadow, out, REG_COLOR_TUNING, 9);
}

// One packet of a group: `count` registers from `address`, or a routine that emits at most `count` dwords.
struct Step {
  std::uint32_t group;
  std::uint32_t address;
  std::uint32_t count;
  bool quiskOnly = false;
  GroupWriter write = nullptr;

  constexpr std::uint32_t dwords() const { return address ? count + 1 : count; }
};

constexpr bool quisk = true;

constexpr Step writer(std::uint32_t group, GroupWriter write, std::uint32_t dwords) {
  return {group, 0, dwords, false, write};
}

constexpr Step steps[] = {
    writer(
        HW_COLOR_FLUSH,
        [](ContextRecord*, std::uint32_t* out) { return writeRegister(out, REG_COLOR_CACHE, COLOR_CACHE_INVALIDATE); },
        2),
    writer(
        HW_DEPTH_FLUSH,
        [](ContextRecord*, std::uint32_t* out) { return writeRegister(out, REG_DEPTH_CACHE, DEPTH_CACHE_INVALIDATE); },
        2),
    {HW_FOG, REG_FOG_COLOR, 3},
    {HW_FOG, REG_FOG_MODE, 1},
    {HW_FOG, REG_FOG_RANGE, 2},
    {HW_FOG, REG_RASTER_SELECT, 1},
    {HW_BLEND, REG_COLOR_BLEND, 2},
    {HW_BLEND, REG_BLEND_COLOR, 1},
    {HW_BLEND, REG_DITHER, 1},
    {HW_BLEND, REG_BLEND_COLOR_QUISK, 2, quisk},
    {HW_LOGIC_OP, REG_LOGIC_OP, 1},
    {HW_ALPHA_TEST, REG_ALPHA_TEST, 1},
    {HW_ALPHA_TEST, REG_ALPHA_REFERENCE_QUISK, 1, quisk},
    {HW_DEPTH_SOURCE, REG_DEPTH_SOURCE, 1},
    {HW_EARLY_DEPTH, REG_EARLY_DEPTH, 1},
    {HW_DEPTH_CONTROL, REG_DEPTH_CONTROL, 2},
    {HW_STENCIL_REFERENCE, REG_STENCIL_REFERENCE, 1},
    writer(HW_HIZ, announceHiZ, packetHookRoom),
    {HW_HIZ, REG_HIZ_ENABLE, 1},
    writer(
        HW_HIZ,
        [](ContextRecord* ctx, std::uint32_t* out) {
          return writeHiZControl(ctx, out, ctx->chipContext.shadow[REG_HIZ_CONTROL]);
        },
        2),
    {HW_POLYGON_OFFSET, REG_POLYGON_OFFSET, 5},
    {HW_POLYGON_MODE, REG_POLYGON_MODE, 1},
    {HW_POLYGON_MODE, REG_GENERATED_SETS, 1},
    {HW_POLYGON_MODE, REG_RASTER_SELECT, 1},
    {HW_POLYGON_MODE, REG_VERTEX_OUTPUT_1, 1},
    {HW_POLYGON_MODE, REG_GENERATED_SETS_QUISK, 1, quisk},
    {HW_POINT, REG_POINT_SIZE, 1},
    {HW_POINT, REG_SPRITE_COORDS, 4},
    {HW_POINT, REG_POINT_LIMITS, 1},
    {HW_LINE, REG_LINE_CONTROL, 2},
    {HW_LINE, REG_LINE_PATTERN_BEGIN, 3},
    writer(HW_COLOR_WRITE, __TavikZFillPassSendColorMask, 4),
    {HW_COLOR_WRITE, REG_SHADE_MODEL, 1},
    {HW_TARGET_FORMATS, REG_OUTPUT_FORMAT, 4},
    {HW_TARGET_FORMATS, REG_COLOR_CLEAR, 1},
    {HW_TARGET_FORMATS, REG_DEPTH_CLEAR, 1},
    {HW_CULL, REG_CULL, 1},
    writer(HW_MULTISAMPLE, writeMultisample, 2 * packetHookRoom + 3 + 12 + 4 + 2),
    writer(HW_SCISSOR, writeScissor, 8),
    writer(HW_VIEWPORT, __TavikWriteViewportTransform, 12),
    writer(HW_VERTEX_FORMAT, writeVertexFormat, 3 + 2 + 3 + 2 + 2 + 1 + rsBlockWords),
    {HW_CLIP_CONTROL, REG_CLIP_CONTROL, 1},
    {HW_POINT_VERTEX, REG_GENERATED_SETS, 1},
    {HW_POINT_VERTEX, REG_VERTEX_OUTPUT_1, 1},
    {HW_POINT_VERTEX, REG_GENERATED_SETS_QUISK, 1, quisk},
    writer(HW_CONSTANT_COLORS, writeConstantColors, 4 * constantColorUnits + 1),
    writer(HW_DEPTH_TUNING, writeDepthTuning, 6 + 5),
    writer(HW_COLOR_TUNING, writeColorTuning, 10),
};

// Pixel-shader microcode starts at a multiple of this in the command buffer.
constexpr std::uint32_t lineDwords = 16;

constexpr std::uint32_t emissionRoom = [] {
  std::uint32_t dwords = lineDwords - 1;
  for (const Step& step : steps) dwords += step.dwords();
  return dwords;
}();

bool writeGroups(ContextRecord* ctx) {
  const ChipContext& chip = ctx->chipContext;
  PacketWriter out(ctx, emissionRoom);
  if (!out) return false;
  for (const Step& step : steps) {
    if (!(chip.shadow.hwDirty & step.group) || (step.quiskOnly && !(chip.flags & CHIP_QUISK))) continue;
    out.at(step.write ? step.write(ctx, out.position())
                      : writeRow(chip.shadow, out.position(), step.address, step.count));
  }
  while (reinterpret_cast<std::uintptr_t>(out.position()) % (4 * lineDwords)) out.word(packetFiller);
  return true;
}

}  // namespace

std::uint32_t* writeHiZControl(ContextRecord* ctx, std::uint32_t* out, std::uint32_t value) {
  recordWord(ctx, out + 1, PUMP_HIZ_CONTROL);
  return writeRegister(out, REG_HIZ_CONTROL, value);
}

std::uint32_t* announceSampleCoverage(ContextRecord* ctx, std::uint32_t* out, std::uint32_t argument) {
  const MultisampleAttribs& multisample = ctx->attribs.multisample;
  out = announce(ctx, out, HOOK_SAMPLES, 0, 0, argument);
  *out++ = ctx->attribs.enables.flags[ENABLE_SAMPLE_COVERAGE];
  *out++ = multisample.invert;
  *out++ = std::bit_cast<std::uint32_t>(multisample.coverage);
  return out;
}

extern "C" {

void __TavikUpdateHWState(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  RegisterShadow& shadow = chip.shadow;
  __TavikZFillPassCheckIfBatchable(ctx);
  if (chip.zFill.batching && chip.zFill.count + 7 > zFillEntries) __glZOXSubmitBM(ctx);
  // State values may overwrite those for the last type of primitive, so that is validated again.
  if (chip.pixelShader && (shadow.texDirty || shadow.hwDirty)) chip.pixelShader->primitiveClass = -1;
  __TavikWriteTextureUnitRegisters(ctx, shadow.texDirty);
  if (shadow.hwDirty) {
    if (!writeGroups(ctx)) return;
    if (shadow.hwDirty & HW_PIXEL_ALL) sendPixelShader(ctx, 0);
    if (shadow.hwDirty & HW_POINT_SPRITE) __TavikTCLWritePointSpriteData(ctx);
    if (shadow.hwDirty & HW_CLIP_PLANES) __TavikTCLWriteUserClipPlaneData(ctx);
    shadow.hwDirty &= HW_PIXEL_ALL;
  }
}

// Moves the enabled texture units to register slots that the last draw did not use, so that writing them does not
// stall.
void __TavikRotateTextureRegs(ContextRecord* ctx) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  const std::uint32_t units = static_cast<std::uint32_t>(std::bit_width(shadow.texEnable));
  shadow.texRegBase = shadow.texRegNext + units <= chipTextureUnits ? shadow.texRegNext : 0;
  shadow.texRegNext = shadow.texRegBase + units;
}

void __TavikSetGlobalStateOptHW(ContextRecord* ctx) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  __TavikUpdateBlendAlphaTestOpt(ctx);
  __TavikUpdateHiZEnable(ctx);
  if (shadow.texEnable & shadow.texDirty) {
    shadow.texDirty |= shadow.texEnable;
    __TavikRotateTextureRegs(ctx);
  }
  __TavikUpdateEarlyZState(ctx);
}

std::uint32_t* __TavikWriteViewportTransform(ContextRecord* ctx, std::uint32_t* out) {
  const RegisterShadow& shadow = ctx->chipContext.shadow;
  out = ctx->chip.recordViewport(ctx, out, 2);
  out = writeRow(shadow, out, REG_VIEWPORT, 6);
  return writeRow(shadow, out, REG_GUARD_BAND, 4);
}

std::uint32_t* __TavikWriteMsPosRegisters(ContextRecord* ctx, std::uint32_t* out, GLDrawable* drawable) {
  const RegisterShadow& shadow = ctx->chipContext.shadow;
  if (!drawable->chip.twoGpu.ownSamplePositions()) return writeRow(shadow, out, REG_SAMPLE_POSITIONS, 2);
  for (std::uint32_t i = 0; i < 2; i++)
    out = writePerGpu(out, OP_FIRST_GPU, REG_SAMPLE_POSITIONS + 4 * i, shadow[REG_SAMPLE_POSITIONS + 4 * i]);
  for (std::uint32_t i = 0; i < 2; i++)
    out = writePerGpu(out, OP_SECOND_GPU, REG_SAMPLE_POSITIONS + 4 * i, shadow.secondGpuSamplePositions[i]);
  return out;
}

std::uint32_t* __TavikWriteCmaskEnableRegistersAbort(ContextRecord* ctx, std::uint32_t* out, std::uint32_t value) {
  const GLDrawable* drawable = ctx->entry.draw;
  if (ctx->chipContext.pump.bandReplay && drawable->chip.resolveType == 1 &&
      !__glDevice->asic.has(SUPPORT_BAND_COMPRESSION))
    value &= ~COLOR_MASK_BITS;
  if (drawable->chip.hooks.packetHook)
    out = announce(ctx, out, HOOK_COLOR_MASK, 0, 0, 1);
  else
    recordWord(ctx, out + 1, PUMP_COLOR_MASK_ENABLE);
  return writeRegister(out, REG_COLOR_CONTROL, value);
}

std::uint32_t* __TavikWriteScissorRegisters(ContextRecord* ctx, std::uint32_t* out) {
  if (!(__glDevice->options2 & DEVICE_KEEPS_REGISTERS)) ctx->chipContext.zFill.record(ZFILL_SCISSOR, out, 3);
  out = ctx->chip.recordScissor(ctx, out, 0);
  return writeRow(ctx->chipContext.shadow, out, REG_SCISSOR, 2);
}

std::uint32_t* __TavikWriteScissorRegistersMDorna(ContextRecord* ctx, std::uint32_t* out) {
  out = ctx->chip.recordScissor(ctx, out, 0);
  for (const PacketOpcode gpu : {OP_FIRST_GPU, OP_SECOND_GPU}) {
    *out++ = operationHeader(gpu, 3);
    out = writeRow(ctx->chipContext.shadow, out, REG_SCISSOR, 2);
  }
  return out;
}
}
