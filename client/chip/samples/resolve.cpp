// Resolves a multisampled buffer: draws the average of each pixel's samples into a buffer without samples.
#include "client/chip/buffers/surface_registers.h"
#include "client/chip/samples/samples.h"
#include "client/context/chip/blit_3d.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/two_gpus.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/context/shaders/internal_shaders.h"

namespace {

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
  SurfaceRectangle whole;
  __TavikCalcFullRect(request, &to, &whole);
  // The multisampled buffer is the colour buffer of this draw, with the tiling flags of the target.
  BltSurface samples = *request->source;
  samples.tileFlags = to.tileFlags;
  samples.rectangle = to.rectangle;
  BlitRequest draw = *request;
  draw.destination = &samples;

  out = writeRegister(out, REG_COLOR_CACHE, COLOR_CACHE_INVALIDATE);
  out = writeRegister(out, REG_DEPTH_CACHE, DEPTH_CACHE_INVALIDATE);
  out = writeRegister(out, REG_GENERATED_SETS, 0);
  out = __TavikNoGCSetOverrideRendering(drawable, out, request);
  out = drawable->chip.hooks.activateILProgram(drawable, out, shader);
  out = __TavikAdjustCopyTexPixShaderOut(out, request, 1);
  out = __TavikHWBlt_SetupPitchAndOffset(drawable, out, &draw, 1);
  out = __TavikUpdateMultisampleRegsForBlt(drawable, out, &draw);
  out = writeRegisters(out, REG_RESOLVE_OFFSET, {to.chipAddress & ~31u, to.pitchPixels & COLOR_PITCH, RESOLVE_ENABLE});
  out = __TavikNoGCDrawRectangle(drawable, out, float(whole.y0), float(whole.x0), float(whole.y1), float(whole.x1));
  out = writeRegister(out, REG_COLOR_CACHE, COLOR_CACHE_INVALIDATE);
  out = writeRegister(out, REG_DEPTH_CACHE, DEPTH_CACHE_INVALIDATE);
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
  ProgramPrivateData* shader = internalShader(drawable, INTERNAL_SOLID_COLOR);  // its colour is not used
  if (!shader || part.x0 >= part.x1 || part.y0 >= part.y1) return out;
  request->tileConfig = drawable->chip.tileConfig;
  SharedCopy shared(drawable, request);
  return __TavikCommonResolve(drawable, out, &shared.request, shader);
}
}
