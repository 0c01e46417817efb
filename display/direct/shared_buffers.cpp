// The buffers that all clients of a screen share.
#include <xf86drm.h>

#include "client/entry/submission/kernel_interface.h"
#include "display/direct/Molen_dri.h"
#include "display/screen/families.h"

namespace {

struct Buffers {
  explicit Buffers(XScreen* screen)
      : screen(screen),
        record(screenRecord(screen)),
        block(record->ddxParameters),
        width(static_cast<std::uint32_t>(screen->virtualX)),
        height(static_cast<std::uint32_t>(screen->virtualY)),
        pixel(static_cast<std::uint32_t>(screen->bitsPerPixel / 8)) {}
  XScreen* screen;
  MolenScreenPrivate* record;
  DDXParameterBlock& block;
  std::uint32_t width, height, pixel;

  std::uint32_t colourTiling() const { return record->tilingEnabled ? tilingMacro : tilingLinear; }
  std::uint32_t colourHeight() const { return record->tilingEnabled ? roundedUp(height, 8) : height; }
  std::uint32_t displayPitch() const { return pixel * static_cast<std::uint32_t>(screen->displayWidth); }
  bool ownsShared() const { return !(block.flags & ddxPrivateBackZ); }

  BufferDescriptor describe(std::uint32_t tiling, std::uint32_t bits, std::uint32_t pitch, std::uint32_t lines) const {
    BufferDescriptor buffer = {
        .tilingMode = tiling, .bpp = bits, .width = width, .height = height, .pitch = pitch, .alignedHeight = lines};
    buffer.size = pitch * lines;
    return buffer;
  }
};

using Allocation = Word(int fd, std::uint32_t kind, Word size, std::uint32_t alignment, std::uint32_t* offset);

bool allocate(const Buffers& all, BufferDescriptor& buffer, std::uint32_t kind = kernelVisibleVideo,
              std::uint32_t alignment = 0, Allocation* from = tarnex_AllocMemBuffer) {
  buffer.handle = 0;
  const Word handle = from(all.record->drmFD, kind, buffer.size, alignment, &buffer.offset);
  if (!isBufferHandle(handle)) return false;
  buffer.handle = handle;
  return true;
}
bool allocateColour(const Buffers& all, BufferDescriptor& buffer) {
  buffer.memoryKind = kernelVisibleVideo;
  return allocate(all, buffer);
}
// Depth buffers are allocated from the top of the pool, away from later allocations.
bool allocateDepth(const Buffers& all, BufferDescriptor& buffer, std::uint32_t alignment = 0) {
  return allocate(all, buffer, kernelVisibleVideo, alignment, tarnex_AllocMemBufferFromTop);
}

void release(const MolenScreenPrivate* record, Word& handle) {
  if (handle) tarnex_FreeBuffer(record->drmFD, handle);
  handle = 0;
}

bool makeFront(const Buffers& all) {
  BufferDescriptor& front = all.block.frontBuffer;
  BufferDescriptor& desktop = all.record->frontBuffer;
  if (all.record->QBS) {
    std::uint32_t pitch = all.record->tilingEnabled ? roundedUp(all.width * 4, 256) : all.width * 4;
    if (pitch != desktop.pitch) pitch = desktop.pitch;
    front = all.describe(all.colourTiling(), 32, pitch, all.colourHeight());
    return allocateColour(all, front);
  }
  front = desktop;
  front.handle = 0;
  if (!all.record->IsSecondary) return true;
  // The second screen's desktop is allocated from the memory that the first one has handed to the kernel module.
  BufferDescriptor whole = front;
  whole.size = static_cast<std::uint32_t>(all.record->FbMapSize);
  if (!allocateColour(all, whole)) return false;
  front.handle = desktop.handle = whole.handle;
  front.offset = desktop.offset = whole.offset;
  front.memoryKind = whole.memoryKind;
  return true;
}

// Mask memory on the chip for compressed depth. The depth buffer also works without it.
void makeDepthCaches(const Buffers& all) {
  DDXParameterBlock& block = all.block;
  const std::uint32_t tiles = block.depthBuffer.pitch * 8 / 32 / 4 * (block.depthBuffer.alignedHeight / 4);
  const auto make = [&](std::uint32_t kind, Word& kept, std::uint32_t& size, std::uint32_t& offset) {
    const Word handle = tarnex_AllocCache(all.record->drmFD, kind, tiles, &offset);
    if (!isBufferHandle(handle)) return;
    kept = handle;
    size = tiles;
  };
  make(kernelZMask, all.record->zMaskHandle, block.zMaskSize, block.zMaskOffset);
  make(kernelHiZ, all.record->hiZHandle, block.hiZSize, block.hiZOffset);
}

// If tiling is off, the CPU sees buffers as they are stored: they must be linear.
std::uint32_t depthTiling(const Buffers& all) {
  if (!all.record->tilingEnabled) return tilingLinear;
  return isNewer(all.record->ChipFamily) ? tilingBoth : tilingOlderDepth;
}

bool makeDepth(const Buffers& all) {
  const bool newer = isNewer(all.record->ChipFamily);
  const std::uint32_t pitch = roundedUp(all.width * 4, newer ? 256 : 128),
                      lines = roundedUp(all.height, newer ? 32 : 16);
  all.block.depthBuffer = all.describe(depthTiling(all), 32, pitch, lines);
  if (!allocateDepth(all, all.block.depthBuffer)) return false;
  if (!newer && !all.record->IsSecondary) makeDepthCaches(all);
  return true;
}

const char* makeOverlays(const Buffers& all) {
  DDXParameterBlock& block = all.block;
  const std::uint32_t lines = roundedUp(all.height, 16);
  BufferDescriptor& front = block.frontOverlayBuffer;
  front = all.describe(tilingLinear, 8, roundedUp(all.width, 256), lines);
  if (!allocateColour(all, front)) return "Failed to allocate front overlay buffer!\n";
  drmAddress mapping = nullptr;
  if (drmMap(all.record->drmFD, static_cast<drm_handle_t>(front.handle), front.size, &mapping))
    return "Failed to map overlay front buffer!\n";
  all.record->overlayFrontMap = static_cast<std::uint8_t*>(mapping);
  block.backOverlayBuffer = front;
  if (!allocateColour(all, block.backOverlayBuffer)) return "Failed to allocate back overlay buffer!\n";
  block.videoOverlayBuffer = all.describe(tilingLinear, 16, roundedUp(all.width, 32) * 2, lines);
  if (!allocateColour(all, block.videoOverlayBuffer)) return "Failed to allocate video overlay buffer!\n";
  return nullptr;
}

// Returns null, or the name of the buffer that could not be allocated.
const char* makeSamples(const Buffers& all, std::uint32_t samples) {
  constexpr std::uint32_t alignment = 0x2000;
  DDXParameterBlock& block = all.block;
  BufferMemInfo memory{};
  tarnex_GetMemInfo(all.record->drmFD, &memory);
  const std::uint32_t kind = memory.totalSize_invisibleFB ? kernelHiddenVideo : kernelVisibleVideo;
  const std::uint32_t wide = all.width * samples;

  BufferDescriptor& colour = block.msColourBuffer;
  colour = all.describe(all.colourTiling(), all.pixel * 8, wide * all.pixel, all.colourHeight());
  colour.width = wide;
  colour.memoryKind = kind;
  if (!allocate(all, colour, kind, alignment)) return "colorMultiSampleBuffer";

  BufferDescriptor& depth = block.msDepthBuffer;
  depth = all.describe(tilingBoth, 32, wide * 4, roundedUp(all.height, 32));
  depth.width = wide;
  if (!allocateDepth(all, depth, alignment)) {
    release(all.record, colour.handle);
    return "depthMultiSampleBuffer";
  }

  BufferDescriptor& resolved = block.fsaaResolveBuffer;
  resolved = all.describe(all.colourTiling(), all.pixel * 8, all.displayPitch(), block.frontBuffer.alignedHeight);
  resolved.size = resolved.alignedHeight * block.backBuffer.pitch;
  if (!allocateColour(all, resolved)) {
    release(all.record, colour.handle);
    release(all.record, depth.handle);
    return "fsaaResolveBuffer";
  }
  return nullptr;
}

}  // namespace

const char* allocateScreenBuffers(XScreen* screen) {
  const Buffers all(screen);
  DDXParameterBlock& block = all.block;
  const bool stereo = all.record->QBS;
  if (!makeFront(all)) return "Failed to allocate front buffer!\n";
  if (all.ownsShared()) {
    block.backBuffer = all.describe(all.colourTiling(), static_cast<std::uint32_t>(screen->bitsPerPixel),
                                    all.displayPitch(), block.frontBuffer.alignedHeight);
    if (!allocateColour(all, block.backBuffer)) return "Failed to allocate back buffer!\n";
  }
  if (stereo) {
    block.frontRightBuffer = block.frontBuffer;
    if (!allocateColour(all, block.frontRightBuffer)) return "Failed to allocate frontRightBuffer!\n";
  }
  if (stereo && all.ownsShared()) {
    block.backRightBuffer = block.frontBuffer;
    if (!allocateColour(all, block.backRightBuffer)) return "Failed to allocate backRightBuffer!\n";
  }
  if (all.ownsShared() && !makeDepth(all)) return "Failed to allocate shared Z/stencil buffer!\n";
  return screen->overlayFlags && screen->bitsPerPixel == 32 ? makeOverlays(all) : nullptr;
}

void allocateMultisampleBuffers(XScreen* screen) {
  const Buffers all(screen);
  std::uint32_t& samples = all.block.FSAASamples;
  const int index = screen->index;
  while (samples > 1 && all.ownsShared()) {
    const char* failed = makeSamples(all, samples);
    if (!failed) break;
    xf86DrvMsg(index, X_ERROR, "Failed to allocate %d sample %s buffer.\n", static_cast<int>(samples), failed);
    if (samples > 2) {
      samples -= 2;
      xf86DrvMsg(index, X_ERROR, "Attempting to drop back to a %d sample multisampling.\n", static_cast<int>(samples));
    } else {
      samples = 1;
      xf86DrvMsg(index, X_ERROR, "Disabling Multisample.\n");
    }
  }
  xf86DrvMsg(index, X_INFO, "shared FSAAScale=%d\n", static_cast<int>(samples));
}

void releaseScreenBuffers(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  DDXParameterBlock& block = record->ddxParameters;
  record->frontBuffer.handle = 0;  // shared with the block
  for (Word* handle :
       {&block.frontBuffer.handle, &block.backBuffer.handle, &block.frontRightBuffer.handle,
        &block.backRightBuffer.handle, &block.depthBuffer.handle, &record->zMaskHandle, &record->hiZHandle,
        &block.msColourBuffer.handle, &block.msDepthBuffer.handle, &block.fsaaResolveBuffer.handle})
    release(record, *handle);
  if (!screen->overlayFlags || screen->bitsPerPixel != 32) return;
  if (record->overlayFrontMap) drmUnmap(record->overlayFrontMap, block.frontOverlayBuffer.size);
  record->overlayFrontMap = nullptr;
  for (BufferDescriptor* buffer : {&block.frontOverlayBuffer, &block.backOverlayBuffer, &block.videoOverlayBuffer})
    release(record, buffer->handle);
}
