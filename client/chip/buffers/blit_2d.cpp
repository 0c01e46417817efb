// Copies on the 2D engine, between surfaces with the same pixel size and into the overlay.
#include "client/chip/buffers/blit_2d.h"

#include "abi/blit_registers.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/registers.h"
#include "client/context/context.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/entry/screens/screen.h"

namespace {

// Bits of the control register.
constexpr std::uint32_t copyColors = 0x12CC30F3, copyOverlay = 0x1ACC10FB;
constexpr std::uint32_t allPlanes = 0x40000000;
constexpr std::uint32_t clipped = 8;

constexpr std::uint32_t high(int value) { return static_cast<std::uint32_t>(value) << 16; }
constexpr std::uint32_t low(int value) { return static_cast<std::uint32_t>(value) & 0xFFFF; }

struct Part {
  int sourceX, sourceY, x, y, width, height;
};

std::uint32_t* copy(std::uint32_t* out, const Part& part) {
  *out++ = operationHeader(OP_BLIT, 3);
  *out++ = high(part.sourceX) | low(part.sourceY);
  *out++ = high(part.x) | low(part.y);
  *out++ = high(part.width) | low(part.height);
  return out;
}

std::uint32_t* copyOnFirstGpu(std::uint32_t* out, const Part& part) {
  const auto write = [&out](std::uint32_t address, std::uint32_t value) {
    *out++ = operationHeader(OP_FIRST_GPU, 2);
    out = writeRegister(out, address, value);
  };
  write(blit::targetCorner, high(part.y) | low(part.x));
  write(blit::sourceCorner, high(part.sourceY) | low(part.sourceX));
  write(blit::widthHeight, high(part.width) | low(part.height));
  return out;
}

std::uint32_t colorType(PixelFormat format) {
  switch (format) {
    case FORMAT_1555:
    case FORMAT_565:
    case FORMAT_4444:
      return blit::pixel565;
    case FORMAT_332:
      return blit::pixel332;
    case FORMAT_INDEX_8:
      return blit::pixel8;
    default:
      return blit::pixel32;
  }
}

std::uint32_t overlayType(PixelFormat format) {
  switch (format) {
    case FORMAT_1555:
      return blit::pixel1555;
    case FORMAT_565:
    case FORMAT_4444:
      return blit::pixel565;
    case FORMAT_8888:
      return blit::pixel32;
    default:
      return 0;
  }
}

std::uint32_t* setSurfaces(std::uint32_t* out, const BltSurface& source, const BltSurface& destination,
                           std::uint32_t control) {
  constexpr std::uint32_t tiles = TILE_MACRO | TILE_MICRO;
  if (destination.masked) out = writeRegister(out, blit::planeMask, destination.writeMask);
  out = writeRegister(out, blit::control, control);
  out = writeRegister(out, blit::sourceAddress, source.chipAddress);
  out = writeRegister(out, blit::sourcePitch, source.pitch);
  out = writeRegister(out, blit::sourceTiling, source.tileFlags & tiles);
  out = writeRegister(out, blit::targetAddress, destination.chipAddress);
  out = writeRegister(out, blit::targetPitch, destination.pitch);
  return writeRegister(out, blit::targetTiling, destination.tileFlags & tiles);
}

std::uint32_t* announce(std::uint32_t* out, const BlitRequest& request, const BltSurface& surface, PacketHookCode code,
                        std::uint32_t argument) {
  PacketHookCall call{static_cast<std::uint32_t>(surface.handle),
                      *request.hookBufferBegin,
                      *request.hookCookie,
                      code,
                      {0, argument, surface.chipAddress}};
  out = request.hook(out, &call);
  *request.hookCookie = call.cookie;
  return out;
}

Part partOf(const BlitRequest& request) {
  const SurfaceRectangle &from = request.source->rectangle, &to = request.destination->rectangle;
  return {from.x0, from.y0, to.x0, to.y0, from.x1 - from.x0, from.y1 - from.y0};
}

bool isSplit(const GLDrawable* drawable, const BlitRequest& request) {
  return drawable->chip.isWiderThanItsSurface() && !(request.flags & (BLIT_WHOLE_WIDTH | BLIT_FLIP));
}

// Images that are wider than the chip can draw are stored in two pieces, the left one at the end of the rows.
std::uint32_t* copyWide(const GLDrawable* drawable, std::uint32_t* out, const BltSurface& source, const Part& part) {
  const int limit = drawable->chip.surfaceWidth, left = drawable->chip.windowWidth - limit;
  out = writeRegister(out, blit::sourcePitch, 0);
  for (int row = 0; row < part.height; ++row) {
    out = writeRegister(out, blit::sourceAddress,
                        source.chipAddress + static_cast<std::uint32_t>(part.sourceY + row) * source.pitch);
    out = copy(out, {drawable->chip.maxWidth - left, 0, drawable->x, part.y + row, left, 1});
    out = copy(out, {0, 0, drawable->x + left, part.y + row, limit, 1});
  }
  return out;
}

std::uint32_t* waitForEngines(const GLDrawable* drawable, std::uint32_t* out, std::uint32_t cache) {
  if (!drawable->screen->asic.has(SUPPORT_NEW_WAIT)) out = writeRegister(out, blit::cache, cache);
  return writeRegister(out, REG_WAIT_UNTIL, WAIT_2D_CLEAN | WAIT_3D_CLEAN);
}

std::uint32_t dwordsFor(const BlitRequest& request) {
  constexpr std::uint32_t surfaces = 32, longestRow = 10;
  return surfaces + longestRow * static_cast<std::uint32_t>(std::max(partOf(request).height, 1));
}

}  // namespace

extern "C" {

std::uint32_t* __TavikColorBlt2DFunc(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request) {
  const BltSurface &source = *request->source, &destination = *request->destination;
  const Part part = partOf(*request);
  if (request->hook) {
    out = announce(out, *request, source, HOOK_BLIT_SOURCE, 7);
    out = announce(out, *request, destination, HOOK_BLIT_TARGET, 8);
  }
  out = setSurfaces(out, source, destination,
                    copyColors | colorType(destination.format) << 8 | (destination.controlBit ? clipped : 0) |
                        (destination.masked ? 0 : allPlanes));
  const bool wide = isSplit(drawable, *request);
  if (request->flags & BLIT_FLIP) {
    for (int row = 0; row < part.height; ++row)
      out = copy(out, {part.sourceX, source.height + row - part.height - part.sourceY, part.x,
                       destination.rectangle.y1 - 1 - row, part.width, 1});
  } else if (wide) {
    out = copyWide(drawable, out, source, part);
  } else if (request->flags & BLIT_SYNC) {
    for (int row = 0; row < part.height; ++row)
      out = copy(out, {part.sourceX, part.sourceY + row, part.x, part.y + row, part.width, 1});
  } else {
    out = (request->flags & BLIT_FIRST_GPU ? copyOnFirstGpu : copy)(out, part);
  }
  request->flags |= BLIT_BY_CLIP;
  return out;
}

std::uint32_t* __TavikOverlayBlt2DFunc(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request) {
  const BltSurface &source = *request->source, &destination = *request->destination;
  const std::uint32_t control =
      copyOverlay | overlayType(destination.format) << 8 | (destination.masked ? 0 : allPlanes);
  out = writeRegister(out, REG_COLOR_CACHE, COLOR_CACHE_FLUSH);
  out = writeRegister(out, REG_DEPTH_CACHE, DEPTH_CACHE_FLUSH);
  out = waitForEngines(drawable, out, 15);
  out = setSurfaces(out, source, destination, source.format == FORMAT_INDEX_8 ? control : 0);
  return copy(out, partOf(*request));
}

int __TavikColorBlt2D(GLDrawable* drawable, BlitRequest* request) {
  // __GLZOXBlt checks the flag before it calls the writer. Flipped and split copies are clipped by the chip.
  if (!(request->flags & BLIT_FLIP) && !isSplit(drawable, *request)) request->flags |= BLIT_BY_CLIP;
  return __GLZOXBlt(drawable, __TavikColorBlt2DFunc, request);
}

int __TavikColorBltOV(GLDrawable* drawable, BlitRequest* request) {
  return __GLZOXBlt(drawable, __TavikOverlayBlt2DFunc, request);
}

// Nothing calls it: its slot in the procedure table is unused.
int __TavikColorBlt2DSync(ContextRecord* ctx, GLDrawable* drawable, BlitRequest* request) {
  CommandBuffer& commands = ctx->chipContext.commands;
  __glZOXSubmitBM(ctx);
  request->hook = drawable->chip.hooks.packetHook;
  request->hookBufferBegin = &commands.begin;
  request->hookCookie = &commands.hookCookie;
  {
    PacketWriter out(ctx, dwordsFor(*request));
    if (!out) return 0;
    out.at(__TavikColorBlt2DFunc(drawable, out.position(), request));
    if (!(request->flags & BLIT_NO_WAIT)) out.at(waitForEngines(drawable, out.position(), 3));
  }
  __glZOXSubmitBM(ctx);
  return 1;
}

int __TavikOverlayBlit(ContextRecord* ctx, BlitRequest* request) {
  __glZOXSubmitBM(ctx);
  GLDrawable* drawable = ctx->entry.draw;
  drawable->lock(drawable, ctx);
  PacketWriter out(ctx, dwordsFor(*request));
  if (out) out.at(__TavikOverlayBlt2DFunc(drawable, out.position(), request));
  drawable->unlock(drawable);
  return bool(out);
}

}  // extern "C"
