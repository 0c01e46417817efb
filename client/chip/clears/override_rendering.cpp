#include "client/chip/clears/override_rendering.h"

#include <algorithm>
#include <span>
#include <utility>

#include "client/chip/buffers/surface_registers.h"
#include "client/chip/geometry/geometry_state.h"
#include "client/chip/registers/register_rows.h"
#include "client/context/chip/pixel_shader_state.h"
#include "client/context/chip/primitives.h"
#include "client/context/chip/register_fields.h"
#include "client/context/context.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/context/entry/named_buffers.h"
#include "client/context/shaders/ffx_state.h"
#include "client/shaders/fragment/program.h"

namespace {

// Registers that override rendering changes, in the order of emission.
constexpr RegisterRow rows[overriddenRegisters] = {
    {REG_HIZ_CONTROL},  // `writeState` emits the first row with its relocation
    {REG_CLIP_CONTROL},
    {REG_VIEWPORT_CONTROL},
    {REG_CULL},
    {REG_DEPTH_CONTROL},
    {REG_DEPTH_STENCIL_OPS},
    {REG_STENCIL_REFERENCE},
    {REG_FOG_MODE},
    {REG_ALPHA_TEST},
    {REG_DEPTH_SOURCE},
    {REG_COLOR_BLEND},
    {REG_LOGIC_OP},
    {REG_VERTEX_OUTPUT_0},
    {REG_VERTEX_OUTPUT_1},
    {REG_VERTEX_SIZE},
    {REG_STREAM_CONTROL},
    {REG_STREAM_SWIZZLE},
    {REG_POLYGON_MODE},
    {REG_COLOR_CHANNELS},
    {REG_GENERATED_SETS},
    {REG_RASTER_COUNT},
    {REG_DITHER},
    {REG_VAP_BYPASS},
    {REG_HIZ_ENABLE},
    {REG_POLYGON_OFFSET_ENABLE},
    {REG_SCREEN_DOOR},
    {REG_VERTEX_OUTPUT_1_QUISK, 1, CHIP_QUISK},
    {REG_GENERATED_SETS_QUISK, 1, CHIP_QUISK},
};

constexpr std::uint32_t scissorRoom = 8, viewportRoom = 12, targetRoom = packetHookRoom + 2 + 5;
constexpr std::uint32_t stateRoom = roomOf(rows) + scissorRoom + viewportRoom + targetRoom;
// Dwords of a pixel shader with constants and routing, of a vertex program, and of a rectangle.
constexpr std::uint32_t shaderRoom = 1200, vertexProgramRoom = 37, rectangleRoom = 16;

void setStencil(ContextRecord* ctx, RegisterShadow& shadow, std::uint32_t flags) {
  if (!(flags & OVERRIDE_STENCIL)) {
    shadow.change(REG_DEPTH_STENCIL_OPS, STENCIL_FUNCTION, 0);
  } else if (flags & OVERRIDE_HIZ) {
    shadow.change(REG_DEPTH_STENCIL_OPS, STENCIL_FIELDS,
                  stencilTests(STENCIL_ALWAYS, STENCIL_KEEP, STENCIL_KEEP, STENCIL_KEEP));
    shadow[REG_STENCIL_REFERENCE] |= STENCIL_REFERENCE | STENCIL_VALUE_MASK | STENCIL_WRITE_MASK;
  } else {
    constexpr std::uint32_t functionsAndPasses = stencilTests(7, 0, 7, 0);
    shadow.change(REG_DEPTH_STENCIL_OPS, functionsAndPasses, stencilTests(STENCIL_ALWAYS, 0, STENCIL_REPLACE, 0));
    const StencilAttribs& stencil = ctx->attribs.stencil;
    shadow.change(REG_STENCIL_REFERENCE, STENCIL_REFERENCE | STENCIL_WRITE_MASK,
                  (stencil.clear & 0xFF) | packField(STENCIL_WRITE_MASK, stencil.writeMask[0] & 0xFF));
  }
}

void setHiZ(RegisterShadow& shadow, std::uint32_t flags) {
  if (flags & OVERRIDE_DEPTH) {
    shadow.change(REG_HIZ_ENABLE, HIZ_TEST, 0);
    shadow.change(REG_HIZ_CONTROL, HIZ_TEST, 0);
  } else if (flags & OVERRIDE_HIZ) {
    const bool forward = flags & OVERRIDE_HIZ_FORWARD;
    shadow.change(REG_HIZ_CONTROL, HIZ_FILL | HIZ_TEST | HIZ_GREATER,
                  HIZ_FILL | HIZ_TEST | (forward ? 0 : HIZ_GREATER));
    shadow.change(REG_HIZ_ENABLE, HIZ_TEST | HIZ_GREATER, forward ? 0 : HIZ_GREATER);
  }
}

// The chip copies the first output to all bound buffers.
void setTargets(ContextRecord* ctx) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  if (skipsDrawBuffers(ctx)) return;
  const int count = ctx->procs.drawSurfaceCount;
  shadow.change(REG_COLOR_CONTROL, COLOR_MORE_TARGETS,
                count > 1 ? packField(COLOR_MORE_TARGETS, static_cast<std::uint32_t>(count - 1)) : 0);
  for (std::uint32_t i = 1; i < 4; ++i) shadow.change(REG_OUTPUT_FORMAT + 4 * i, OUTPUT_FORM, OUTPUT_UNUSED);
}

void setFixedState(ContextRecord* ctx, std::uint32_t flags) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  const bool depth = flags & OVERRIDE_DEPTH, inScreen = flags & OVERRIDE_IN_SCREEN;
  shadow[REG_CLIP_CONTROL] |= CLIP_NOTHING_NOR_POINTS;
  shadow.change(REG_VIEWPORT_CONTROL, VIEWPORT_SCALES | VIEWPORT_OFFSETS, inScreen ? VIEWPORT_WINDOW_OFFSETS : 0);
  shadow[REG_DEPTH_CONTROL] =
      (depth ? DEPTH_ENABLE | DEPTH_WRITE_ENABLE : 0) | (flags & OVERRIDE_STENCIL ? STENCIL_ENABLE : 0);
  shadow.change(REG_DEPTH_STENCIL_OPS, DEPTH_FUNCTION, depth ? DEPTH_ALWAYS : 0);
  setStencil(ctx, shadow, flags);
  setHiZ(shadow, flags);
  shadow[REG_COLOR_BLEND] = BLEND_OFF;
  shadow[REG_SCREEN_DOOR] = ALL_SAMPLES;
  shadow[REG_STREAM_CONTROL] = bothStreams(
      streamOfFloats(4, 0), streamOfFloats(4, ctx->options.hardwareTransform ? 1 : 2) | LAST_STREAM);  // position, rgba
  shadow[REG_STREAM_SWIZZLE] = bothStreams(SWIZZLE_XYZW, SWIZZLE_XYZW);
  shadow[REG_VERTEX_OUTPUT_0] = VERTEX_OUTPUT_POSITION | VERTEX_OUTPUT_COLOR;
  shadow[REG_VERTEX_SIZE] = 8;
  shadow[REG_CULL] = ctx->chipContext.options.cullAll ? CULL_BOTH_FACES : 0;
  shadow.change(REG_DITHER, DITHER_MODE, 0);
  shadow.change(REG_GENERATED_SETS, GENERATED_SETS, 0);
  if (!ctx->options.hardwareTransform) shadow[REG_VAP_BYPASS] |= VAP_BYPASSED;
  for (const std::uint32_t address :
       {REG_FOG_MODE, REG_ALPHA_TEST, REG_DEPTH_SOURCE, REG_LOGIC_OP, REG_VERTEX_OUTPUT_1, REG_VERTEX_OUTPUT_1_QUISK,
        REG_GENERATED_SETS_QUISK, REG_POLYGON_MODE, REG_POLYGON_OFFSET_ENABLE})
    shadow[address] = 0;
  if (flags & OVERRIDE_COLOR)
    setTargets(ctx);
  else
    shadow[REG_COLOR_CHANNELS] = 0;
}

void loadOverrideShader(ContextRecord* ctx, ContextShader which) {
  PixelShaderState* state = ctx->chipContext.pixelShader;
  ProgramPrivateData* shader = internalShader(ctx, which);
  if (!state || !shader) return;
  state->stippled = false;
  shader->loaded = false;
  routeInputs(shader->shader.layout[0].output, {.format = {VERTEX_OUTPUT_POSITION | VERTEX_OUTPUT_COLOR, 0}},
              ctx->chipContext.flags & CHIP_QUISK);
  __TavikActivateILProgram(ctx, shader);
  sendPixelShader(ctx, HW_PIXEL_ALL);
}

std::uint32_t* writeState(ContextRecord* ctx, std::uint32_t* out) {
  const ChipContext& chip = ctx->chipContext;
  static_assert(rows[0].address == REG_HIZ_CONTROL);
  out = writeHiZControl(ctx, out, chip.shadow[REG_HIZ_CONTROL]);
  return writeRows(chip.shadow, chip.flags, out, std::span(rows).subspan(1));  // the others
}

// Emits the buffers' formats without the changes that the application's blending needs.
std::uint32_t* writeTargets(ContextRecord* ctx, std::uint32_t* out) {
  const RegisterShadow& shadow = ctx->chipContext.shadow;
  out = __TavikWriteCmaskEnableRegistersAbort(ctx, out, shadow[REG_COLOR_CONTROL]);
  return writeRow(shadow, out, REG_OUTPUT_FORMAT, 4);
}

}  // namespace

bool reserveOverride(ContextRecord* ctx, std::uint32_t rectangles, std::uint32_t others) {
  return reserve(ctx, 2 * (stateRoom + shaderRoom) + rectangles * rectangleRoom + others);
}

void drawRectangles(ContextRecord* ctx, const OverrideDraw& draw) {
  static constexpr float none[4] = {};
  const std::uint32_t room = vertexProgramRoom + 4 + rectangleRoom * static_cast<std::uint32_t>(draw.parts.size());
  if (!reserveOverride(ctx, 0, room)) return;
  if (draw.color)
    if (ProgramPrivateData* shader = internalShader(ctx, INTERNAL_ACCUM_CLEAR)) {
      float constant[1][4];
      std::copy_n(draw.color, 4, constant[0]);
      ctx->chip.setPixelShaderConstant(ctx, shader, effectConstant, effectConstant, constant, 1, 1);
    }
  OverrideSaveRecord saved;
  __TavikSetOverrideRendering(ctx, draw.flags, &draw.scissor, &saved);
  const bool transforms = ctx->options.hardwareTransform;
  if (PacketWriter out(ctx, room); out) {
    if (transforms) out.at(__TavikTCLFFXProgramNullShader(ctx, out.position()));
    const std::uint32_t tiles = ctx->chipContext.shadow[REG_HIZ_CONTROL];
    const auto setTiles = [&](std::uint32_t value) { out.at(writeHiZControl(ctx, out.position(), value)); };
    if (draw.expandsDepth) setTiles((tiles | DEPTH_MASK_EXPANDS) & ~DEPTH_COMPRESSED_WRITES);
    for (const SurfaceRectangle& part : draw.parts) {
      if (part.x0 >= part.x1 || part.y0 >= part.y1) continue;
      recordWord(ctx, out.position(), PUMP_POINT_RECTANGLE);
      out.at(__TavikEmitPointRectangle(ctx, out.position(), float(part.y0), float(part.x0), float(part.y1),
                                       float(part.x1), draw.depth, draw.color ? draw.color : none));
    }
    if (draw.expandsDepth) setTiles(tiles);
  }
  if (transforms) __ZOXTCLFFXRestoreShader(ctx);
  __TavikCompleteOverrideRendering(ctx, &saved);
}

extern "C" {

void __TavikSaveOverrideState(ContextRecord* ctx, OverrideSaveRecord* saved) {
  const RegisterShadow& shadow = ctx->chipContext.shadow;
  for (std::size_t i = 0; i < overriddenRegisters; ++i) saved->words[i] = shadow[rows[i].address];
  std::copy_n(&shadow.at(REG_SCISSOR), 2, saved->scissor);
  std::copy_n(&shadow.at(REG_OUTPUT_FORMAT), 4, saved->outputFormats);
  saved->colorControl = shadow[REG_COLOR_CONTROL];
}

void __TavikRestoreOverrideState(ContextRecord* ctx, OverrideSaveRecord* saved) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  for (std::size_t i = 0; i < overriddenRegisters; ++i) shadow[rows[i].address] = saved->words[i];
  std::copy_n(saved->scissor, 2, &shadow[REG_SCISSOR]);
  std::copy_n(saved->outputFormats, 4, &shadow[REG_OUTPUT_FORMAT]);
  shadow[REG_COLOR_CONTROL] = saved->colorControl;
}

void __TavikSetOverrideRendering(ContextRecord* ctx, std::uint32_t flags, const SurfaceRectangle* rectangle,
                                 OverrideSaveRecord* saved) {
  ChipContext& chip = ctx->chipContext;
  RegisterShadow& shadow = chip.shadow;
  __TavikSaveOverrideState(ctx, saved);
  saved->flags = flags;
  saved->softwareRaster = std::exchange(ctx->path.softwareRaster, false);
  if (const PixelShaderState* state = chip.pixelShader) {
    saved->shader = state->current;
    saved->programShader = state->currentProgram;
    saved->shaderRecord = state->record;
    saved->stippled = state->stippled;
  }
  setFixedState(ctx, flags);
  if (rectangle) {
    const SurfaceRectangle corners{rectangle->x0, rectangle->y0, rectangle->x1 - 1, rectangle->y1 - 1};
    __TavikSetScissorStateFromRect(ctx, ctx->entry.draw, &corners);
  } else {
    const bool empty = chip.options.emptyScissor;
    shadow[REG_SCISSOR] = empty ? EMPTY_SCISSOR[0] : WHOLE_SCISSOR[0];
    shadow[REG_SCISSOR + 4] = empty ? EMPTY_SCISSOR[1] : WHOLE_SCISSOR[1];
  }
  loadOverrideShader(ctx, flags & OVERRIDE_COLOR ? INTERNAL_ACCUM_CLEAR : INTERNAL_PASS_THROUGH);
  shadow.change(REG_RASTER_COUNT, RASTER_COUNTS, rasterCounts(0, 1));

  PacketWriter out(ctx, stateRoom);
  if (!out) return;
  out.at(writeState(ctx, out.position()));
  out.at(shadow.scissorWriter(ctx, out.position()));
  if (flags & OVERRIDE_IN_SCREEN) {
    out.at(ctx->chip.recordViewport(ctx, out.position(), 1));
    out.reg(REG_VIEWPORT_X_OFFSET, 0).reg(REG_VIEWPORT_Y_OFFSET, 0);
  }
  out.at(writeTargets(ctx, out.position()));
}

void __TavikCompleteOverrideRendering(ContextRecord* ctx, OverrideSaveRecord* saved) {
  ChipContext& chip = ctx->chipContext;
  __TavikRestoreOverrideState(ctx, saved);
  if (PixelShaderState* state = chip.pixelShader) {
    state->current = saved->shader;
    state->currentProgram = saved->programShader;
    state->record = saved->shaderRecord;
    state->stippled = saved->stippled;
    __TavikReloadCurrentPixelShader(ctx);
    sendPixelShader(ctx, HW_PIXEL_ALL);
  }
  ctx->path.softwareRaster = saved->softwareRaster;

  PacketWriter out(ctx, stateRoom);
  if (!out) return;
  out.at(writeState(ctx, out.position()));
  // The current streams may be those of arrays, which the register shadow does not hold.
  const StreamControlList& streams = chip.streams;
  if (streams.control && streams.count)
    out.reg(REG_STREAM_CONTROL, streams.control[0] | std::uint32_t{streams.control[1]} << 16)
        .reg(REG_STREAM_SWIZZLE, streams.swizzle[0] | std::uint32_t{streams.swizzle[1]} << 16);
  out.at(chip.shadow.scissorWriter(ctx, out.position()));
  if (saved->flags & OVERRIDE_IN_SCREEN) out.at(__TavikWriteViewportTransform(ctx, out.position()));
  out.at(writeTargets(ctx, out.position()));
}

std::uint32_t* __TavikEmitPointRectangle(ContextRecord* ctx, std::uint32_t* out, float y0, float x0, float y1, float x1,
                                         float depth, const float color[4]) {
  const RegisterShadow& shadow = ctx->chipContext.shadow;
  const float grid = static_cast<float>(ctx->entry.draw->chip.subpixelGrid);
  const auto half = [grid](float size) { return static_cast<std::uint32_t>(__glFloatToInt(size * grid / 2)); };
  out = ctx->chip.recordRectangle(ctx, out, y0, y1);
  out = writeRegister(out, REG_POINT_SIZE, pointExtents(half(y1 - y0), half(x1 - x0)));
  *out++ = operationHeader(OP_DRAW_IMMEDIATE, 9);
  *out++ = drawControl(FROM_PACKET, PRIMITIVE_POINTS, 1);
  for (const float value : {(x0 + x1) / 2, (y0 + y1) / 2, depth, 1.0f, color[0], color[1], color[2], color[3]})
    *out++ = std::bit_cast<std::uint32_t>(value);
  return writeRow(shadow, out, REG_POINT_SIZE);
}
}
