// What a multisampled buffer shows: the average of each pixel's samples, drawn into a plain buffer.
#include <bit>

#include "client/chip/samples/samples.h"
#include "client/chip/surface_words.h"
#include "client/context/chip/blit_3d.h"
#include "client/context/chip/packets.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/context/shaders/internal_shaders.h"

namespace {

std::uint32_t* drawPoint(const GLDrawable* drawable, std::uint32_t* out, const SurfaceRectangle& part) {
  const std::uint32_t half = drawable->chip.subpixelGrid / 2;
  const auto width = static_cast<std::uint32_t>(part.x1 - part.x0),
             height = static_cast<std::uint32_t>(part.y1 - part.y0);
  constexpr std::uint32_t onePoint = 0x00010031;
  out = writeRegister(out, REG_POINT_SIZE, (half * height & 0xFFFF) | half * width << 16);
  *out++ = operationHeader(OP_DRAW_IMMEDIATE, 6);
  *out++ = onePoint;
  for (const float value : {float(part.x0 + part.x1) / 2, float(part.y0 + part.y1) / 2, 0.0f, 0.0f, 0.0f})
    *out++ = std::bit_cast<std::uint32_t>(value);
  return out;
}

ColorMaskWords masksOf(const GLDrawable* drawable, const BltSurface& surface) {
  if (!surface.multisampled || !surface.maskWidth || surface.maskState != MASK_FAST_CLEARED ||
      !__glDevice->asic.has(SUPPORT_COLOR_MASK))
    return {};
  const bool clears = drawable->options.colorMaskFastClear;
  return {surface.maskOffset, surface.maskWidth, COLOR_MASK_READS | (clears ? COLOR_MASK_CLEARS : 0)};
}

std::uint32_t* __TavikCommonResolve(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request,
                                    ProgramPrivateData* shader) {
  const BltSurface& to = *request->destination;
  // The samples are the colour buffer of this draw. Its tiling bits speak of the target.
  BltSurface samples = *request->source;
  samples.tileFlags = to.tileFlags;
  samples.rectangle = to.rectangle;
  BlitRequest draw = *request;
  draw.destination = &samples;

  out = writeRegister(out, REG_COLOR_CACHE, 10);
  out = writeRegister(out, REG_DEPTH_CACHE, 3);
  out = writeRegister(out, REG_POINT_VERTEX_CONTROL, 0);
  out = __TavikNoGCSetOverrideRendering(drawable, out, request);
  out = drawable->chip.hooks.activateILProgram(drawable, out, shader);
  out = __TavikAdjustCopyTexPixShaderOut(out, request, 1);
  out = __TavikHWBlt_SetupPitchAndOffset(drawable, out, &draw, 1);
  out = __TavikUpdateMultisampleRegsForBlt(drawable, out, &draw);
  out = writeRegisters(out, REG_RESOLVE_OFFSET, {to.chipAddress & ~31u, to.pitchPixels & colorPitchBits, 3});
  out = drawPoint(drawable, out, to.rectangle);
  out = writeRegister(out, REG_COLOR_CACHE, 10);
  out = writeRegister(out, REG_DEPTH_CACHE, 3);
  return __TavikUpdateMultisampleRegs(out, drawable, 1, {});
}

}  // namespace

extern "C" {

std::uint32_t* __TavikUpdateMultisampleRegsForBlt(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request) {
  const BltSurface& to = *request->destination;
  const unsigned samples = drawable->multisampled() && to.multisampled ? static_cast<unsigned>(drawable->samples) : 1;
  const ColorMaskWords masks = masksOf(drawable, to);
  if (masks.enable && to.clearColor) out = writeRegister(out, REG_COLOR_CLEAR, packedClearColor(to.clearColor));
  out = __TavikUpdateMultisampleRegs(out, drawable, samples, masks);
  return __SelvoNoGCSetupDepthCache(request, nullptr, out, samples > 1, multisampleWord(samples) >> 1);
}

std::uint32_t* __TavikResolveMultisampledColorBuffer(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request) {
  const SurfaceRectangle& part = request->destination->rectangle;
  ProgramPrivateData* shader = internalShader(drawable, INTERNAL_SOLID_COLOR);  // its colour goes nowhere
  if (!shader || part.x0 >= part.x1 || part.y0 >= part.y1) return out;
  request->tileConfig = drawable->chip.tileConfig;
  return __TavikCommonResolve(drawable, out, request, shader);
}
}
