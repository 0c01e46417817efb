// Blits are submitted at once, in indirect buffers of their own, separate from the context's command buffer.
#include "client/context/entry/blit.h"

#include <algorithm>

#include "abi/shared_registers.h"
#include "client/context/chip/blit_3d.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/registers.h"
#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/entry/cmm_surface.h"
#include "client/context/entry/drawable.h"
#include "client/context/entry/locks.h"
#include "client/entry/screens/screen.h"
#include "client/entry/submission/claimed_buffers.h"

namespace {

class PacketList {
 public:
  explicit PacketList(QSConnection* qs) : qs_(qs) {}
  ~PacketList() {
    if (buffer_) giveBackBuffer(qs_, buffer_);
  }
  PacketList(const PacketList&) = delete;
  PacketList& operator=(const PacketList&) = delete;

  // False: no buffer is available, or none is large enough. Earlier packets have been submitted then.
  bool makeRoom(std::uint32_t bytes) {
    if (buffer_ && room() >= bytes) return true;
    submit(-1, nullptr);
    buffer_ = claimBuffer(qs_);
    write = buffer_ ? buffer_->address : nullptr;
    return buffer_ && room() >= bytes;
  }

  void submit(int clipCount, const ClipRect* clips) {
    if (!buffer_) return;
    if (write != buffer_->address) {
      SubmitRequest request{submitCompletedStamp,
                            buffer_->address,
                            buffer_->chipAddress,
                            static_cast<std::uint32_t>(write - buffer_->address),
                            clipCount,
                            clips,
                            0};
      __tnxDRMSubmit(qs_, &request);
      *buffer_->age = stamp = request.stamp;
    }
    giveBackBuffer(qs_, buffer_);
    buffer_ = nullptr;
  }

  std::uint32_t* write = nullptr;
  Stamp stamp = 0;

 private:
  std::uint32_t room() const {
    constexpr std::uint32_t filler = 4;  // pads an odd number of dwords
    return buffer_->size - filler - static_cast<std::uint32_t>(write - buffer_->address) * 4;
  }

  QSConnection* qs_;
  IndirectBuffer* buffer_ = nullptr;
};

// Upper limit of the bytes that one call of any blit writer emits.
std::uint32_t bytesFor(const GLDrawable* drawable, const BlitRequest& request) {
  constexpr std::uint32_t copy = 1024, longer = 1032, synchronisation = 32, row = 16, splitRow = 40, perGpu = 64;
  const ChipDrawable& chip = drawable->chip;
  const SurfaceRectangle& part = request.source->rectangle;
  const auto rows = static_cast<std::uint32_t>(std::max(part.y1 - part.y0, 0));
  std::uint32_t bytes = copy;
  if (request.source->width > chip.maxBlitWidth) bytes *= 2;
  if (request.source->height > chip.maxBlitHeight) bytes *= 2;
  if (chip.isWiderThanItsSurface())
    bytes += splitRow * rows;
  else if (request.flags & (BLIT_SYNC | BLIT_FLIP))
    bytes += row * rows;
  if (__TavikBltSurfacesOverlap(*request.source, *request.destination)) bytes *= 2;  // via a scratch surface
  if (request.flags & BLIT_LONG) bytes += longer;
  if (chip.twoGpu.mode) bytes += perGpu;
  return request.flags & BLIT_SYNC ? bytes + synchronisation : bytes;
}

std::uint32_t* waitForBlank(const GLDrawable* drawable, std::uint32_t* out) {
  *out++ = drawable->chip.cacheFlushHeader;
  *out++ = 15;
  out = writeRegister(out, REG_WAIT_UNTIL, WAIT_2D_CLEAN | WAIT_3D_CLEAN);
  out = writeRegister(out, 0x218, 0);
  return writeRegister(out, REG_WAIT_UNTIL, WAIT_SCAN_LINE);
}

int widthOf(const SurfaceRectangle& rectangle) { return rectangle.x1 - rectangle.x0; }
int heightOf(const SurfaceRectangle& rectangle) { return rectangle.y1 - rectangle.y0; }

// Is the blit emitted once for each clip rectangle, with source and destination cropped to it?
bool isSplitByClip(const BlitRequest& request) {
  const SurfaceRectangle &from = request.source->rectangle, &to = request.destination->rectangle;
  return request.flags & (BLIT_RESOLVE | BLIT_BY_CLIP) && widthOf(from) == widthOf(to) &&
         heightOf(from) == heightOf(to) && !__TavikBltSurfacesOverlap(*request.source, *request.destination);
}

bool copyByClip(GLDrawable* drawable, BlitWriter writer, BlitRequest* request, PacketList& list) {
  const SurfaceRectangle from = request->source->rectangle, to = request->destination->rectangle;
  const DrawablePrivate& window = *drawable->self;
  bool done = true;
  for (int i = 0; i < window.clipCount && done; ++i) {
    const ClipRect& clip = window.clips[i];
    const SurfaceRectangle part{std::max<int>(clip.x1, to.x0), std::max<int>(clip.y1, to.y0),
                                std::min<int>(clip.x2, to.x1), std::min<int>(clip.y2, to.y1)};
    if (part.x0 >= part.x1 || part.y0 >= part.y1) continue;
    const int x = from.x0 - to.x0, y = from.y0 - to.y0;
    request->destination->rectangle = part;
    request->source->rectangle = {part.x0 + x, part.y0 + y, part.x1 + x, part.y1 + y};
    done = list.makeRoom(bytesFor(drawable, *request));
    if (done) list.write = writer(drawable, list.write, request);
  }
  request->source->rectangle = from;
  request->destination->rectangle = to;
  return done;
}

bool mayHaveSurface(PixelFormat format) {
  const bool unused = format == 5 || (format >= 10 && format <= 14) || format == 31;
  return format >= FORMAT_1555 && format <= FORMAT_RED_GREEN_16 && !unused;
}

}  // namespace

extern "C" {

int __GLZOXBlt(GLDrawable* drawable, BlitWriter writer, BlitRequest* request) {
  ScreenPrivate* screen = drawable->screen;
  const DrawablePrivate& window = *drawable->self;
  const int clipCount = request->destination->screenRelative ? window.clipCount : -1;
  if (!clipCount) return 1;

  tnxX11DRMLockScreen(screen, nullptr);
  PacketList list(&screen->qs);
  BltSurface scratch{};
  bool done = list.makeRoom(bytesFor(drawable, *request));
  if (done && request->flags & BLIT_SYNC) list.write = waitForBlank(drawable, list.write);
  if (done && clipCount > 0 && isSplitByClip(*request)) {
    done = copyByClip(drawable, writer, request, list);
    list.submit(-1, nullptr);
  } else if (done) {
    if (clipCount < 2 && !request->scratch) request->scratch = &scratch;
    list.write = writer(drawable, list.write, request);
    list.submit(clipCount, window.clips);
    if (request->scratch == &scratch) request->scratch = nullptr;
  }
  if (scratch.memory) drawable->chip.hooks.freeLater(drawable, &scratch, list.stamp);
  // The CPU may read the result or draw over it: waits for the context's last submission must include this blit.
  if (ContextRecord* const ctx = currentContext(); ctx && ctx->entry.qs == &screen->qs)
    ctx->chipContext.commands.lastSubmitted = std::max(ctx->chipContext.commands.lastSubmitted, list.stamp);
  tnxX11DRMUnlockScreen(screen);
  return done;
}

int __glZOXAllocBltSurface(ContextRecord* ctx, GLDrawable* drawable, VmmPurpose purpose, BltSurface* surface) {
  if (!mayHaveSurface(surface->format)) return 0;
  const std::uint32_t bits = bitsOfCopy(surface->format);
  std::uint32_t height;
  surface->size =
      tnxX11AlignedSurfaceSize(static_cast<std::uint32_t>(surface->width), static_cast<std::uint32_t>(surface->height),
                               bits, bits < 64 ? 256 : bits / 8 * 32, 32, &surface->pitch, &height);
  surface->pitchPixels = surface->pitch / (bits / 8);
  static constexpr MemoryMappingParams unmapped{};
  surface->mapping = &unmapped;
  surface->mapped = false;

  VmmSurfaceRequest request{};
  request.size = surface->size;
  VmmSurfaceRecord record;
  const auto allocate = ctx ? ctx->imports.allocSurface : drawable->allocSurface;
  if (allocate(ctx, drawable, purpose, &request, &record)) return 0;
  surface->cpuAddress = static_cast<std::uint8_t*>(record.cpuAddress);
  surface->chipAddress = record.chipAddress;
  surface->handle = record.handle;
  surface->memory = record.surface;
  return 1;
}

void __glZOXFillColorBuffer(ContextRecord* ctx, GLDrawable* drawable, DrawBuf* buffer, std::uint32_t value, int x,
                            int y, int width, int height) {
  const HardwareLockGuard lock(ctx);
  if (ctx->chip.clearColor) ctx->chip.clearColor(ctx, drawable, buffer, x, y, x + width, y + height, value);
}

std::uint32_t* writeFlipWait(std::uint32_t* out, std::uint32_t controllers) {
  if (controllers == 3) return writeRegister(out, REG_WAIT_UNTIL, WAIT_BOTH_FLIPS);
  if (!controllers) return out;
  const std::uint32_t second = controllers == 2 ? WAIT_SECOND_CONTROLLER : 0;
  out = writeRegister(out, REG_WAIT_UNTIL, second);
  return writeRegister(out, REG_WAIT_UNTIL, second | WAIT_FLIP);
}

// Nothing calls it: swaps copy the back buffer.
std::uint32_t* __glZOXFlipCRTC(GLDrawable* drawable, std::uint32_t* out) {
  constexpr std::uint32_t layout[2] = {regDisplayLayout1, regDisplayLayout2};
  constexpr std::uint32_t start[2] = {regDisplayOffset1, regDisplayOffset2};
  const ChipDrawable& chip = drawable->chip;
  const FlipParameters& flip = chip.flip;
  *out++ = chip.cacheFlushHeader;
  *out++ = COLOR_CACHE_FLUSH_COPY;
  out = writeRegister(out, REG_WAIT_UNTIL, WAIT_2D_CLEAN | WAIT_3D_CLEAN);
  if (flip.waitFirst) out = writeFlipWait(out, flip.controllers);
  for (int i = 0; i < 2; ++i)
    if (flip.rewriteOffsets && flip.controllers >> i & 1)
      out = writeRegister(out, layout[i], chip.displayLayout[i] | 0x80000000);
  for (int i = 0; i < 2; ++i)
    if (flip.controllers >> i & 1)
      for (int time = 0; time < 3; ++time) out = writeRegister(out, start[i], flip.base);
  if (!flip.waitFirst) out = writeFlipWait(out, flip.controllers);
  return out;
}

}  // extern "C"
