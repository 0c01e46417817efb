// Buffers in memory that exists already: the part of a screen buffer under a window, or a pbuffer's surface. Only the
// mask memory is allocated here.
#include "client/context/entry/cmm_surface.h"
#include "client/entry/drawables/drawable_buffers.h"

namespace {

constexpr std::uint32_t roundUp(std::uint32_t value, std::uint32_t step) { return (value + step - 1) / step * step; }

int freeScreenBuf(DrawBuf* buffer, GLDrawable* drawable, void (*release)(GLDrawable*, DrawBuf*)) {
  if (!buffer->surface) return 1;
  release(drawable, buffer);
  freeMasks(drawable, buffer);
  tnxx11Free(buffer->surface);
  buffer->surface = nullptr;
  if (buffer->partner) shareWithStencil(buffer);
  return 1;
}

int tnxX11FreeScreenColorBuf(DrawBuf* buffer, GLDrawable* drawable) {
  return freeScreenBuf(buffer, drawable, drawable->chip.hooks.releaseColor);
}
int tnxX11FreeScreenDepthBuf(DrawBuf* buffer, GLDrawable* drawable) {
  return freeScreenBuf(buffer, drawable, drawable->chip.hooks.releaseDepth);
}

// Updates the window's address in the screen's buffer, or the size of a buffer of its own.
void place(const GLDrawable* drawable, DrawBuf* buffer, int x, int y, int width, int height) {
  const int samples = sampleFactor(drawable, buffer);
  if (buffer->windowSized) {
    buffer->width = width * samples;
    buffer->height = height;
  } else if (buffer->cpuBase) {
    buffer->cpuAddress = buffer->cpuBase + y * static_cast<std::ptrdiff_t>(buffer->pitch) +
                         x * static_cast<std::ptrdiff_t>(buffer->bytesPerPixel) * samples;
  }
}

// The size that the masks cover.
struct MaskedSize {
  int width, height;
};
MaskedSize maskedSize(const DrawBuf* buffer, int width, int height) {
  if (buffer->windowSized) return {width, height};
  return {static_cast<int>(buffer->samplePitch), buffer->alignedHeight};
}

CMMSurface* newRecord() { return static_cast<CMMSurface*>(tnxx11Calloc(1, sizeof(CMMSurface))); }

int tnxX11ResizeScreenColorBuf(DrawBuf* buffer, int x, int y, int width, int height, GLDrawable* drawable,
                               std::uint32_t flags) {
  if (buffer->windowSized && buffer->surface && flags & RESIZE_SIZE) buffer->free(buffer, drawable);
  const bool mayHaveMask = buffer->multisampled && !(__glDevice->options & DEVICE_NO_COLOR_MASK);
  if (mayHaveMask && !buffer->surface && !buffer->hasMask && (buffer->surface = newRecord())) {
    const MaskedSize size = maskedSize(buffer, width, height);
    attachColorMask(drawable, buffer, buffer->surface, size.width, size.height);
  }
  place(drawable, buffer, x, y, width, height);
  return 1;
}

int tnxX11ResizeScreenDepthBuf(DrawBuf* buffer, int x, int y, int width, int height, GLDrawable* drawable,
                               std::uint32_t flags) {
  if (flags & BUFFER_STENCIL) return 1;  // resized with the depth buffer
  if (buffer->windowSized && buffer->surface && flags & RESIZE_SIZE) buffer->free(buffer, drawable);
  // A mask describes a single image, but these pbuffers have one for each level and face.
  const bool mayHaveMask = !(__glDevice->options & DEVICE_NO_HIZ) && !drawable->mipmapped && !drawable->cubeMap;
  if (mayHaveMask && !buffer->surface && !buffer->hasMask && (buffer->surface = newRecord())) {
    const MaskedSize size = maskedSize(buffer, width, height);
    attachDepthMasks(drawable, buffer, buffer->surface, size.width, size.height);
  }
  place(drawable, buffer, x, y, width, height);
  if (flags & RESIZE_SIZE && buffer->hasMask) drawable->chip.hooks.initZMaskRAM(drawable, buffer);
  shareWithStencil(buffer);
  return 1;
}

void initScreenBuf(GLDrawable* drawable, DrawBuf* buffer, const CMMSurface* surface, BufferTraits traits) {
  DrawBuf* const partner = buffer->partner;
  resetDrawBuf(buffer, 0);
  buffer->partner = partner;
  buffer->multisampled = traits.multisampled;
  buffer->windowSized = traits.windowSized;
  buffer->renderable = true;
  tnxX11SetupDrawBuf(drawable, buffer, surface);
}

}  // namespace

extern "C" {

void tnxX11GetScreenBufferDesc(const ScreenPrivate* screen, ScreenBuffer which, CMMSurface* surface) {
  const DDXParameterBlock& ddx = *screen->ddx;
  const BufferDescriptor& descriptor = ddx.*screenBufferDescriptors[which];
  const std::uint32_t bytes = descriptor.bpp / 8;
  *surface = {};
  surface->screenBuffer =
      which != SCREEN_FRONT_OVERLAY && which != SCREEN_BACK_OVERLAY && which != SCREEN_OVERLAY_DISPLAY;
  surface->cpuAddress = static_cast<std::uint8_t*>(screen->maps[which]);
  surface->tilingMode = descriptor.tilingMode;
  surface->pixelFormat = bytes < std::size(g_BytesPPToCMMPF) ? g_BytesPPToCMMPF[bytes] : 0;
  surface->width = static_cast<std::int32_t>(descriptor.width);
  surface->height = static_cast<std::int32_t>(descriptor.height);
  surface->pitch = descriptor.pitch;
  surface->alignedHeight = static_cast<std::int32_t>(descriptor.alignedHeight);
  surface->chipOffset = descriptor.offset;
  if (which != SCREEN_DEPTH) return;
  surface->depthMask = {0, ddx.zMaskOffset, ddx.zMaskSize};
  surface->hiZ = {0, ddx.hiZOffset, ddx.hiZSize};
  surface->hiZWidth = static_cast<std::int32_t>(roundUp(ddx.width, 32));
  surface->hiZHeight = surface->alignedHeight;
}

void tnxX11InitScreenColorBuf(GLDrawable* drawable, DrawBuf* buffer, const CMMSurface* surface, BufferTraits traits) {
  initScreenBuf(drawable, buffer, surface, traits);
  buffer->resize = tnxX11ResizeScreenColorBuf;
  buffer->free = tnxX11FreeScreenColorBuf;
}

void tnxX11InitScreenDepthBuf(GLDrawable* drawable, DrawBuf* buffer, const CMMSurface* surface, BufferTraits traits) {
  initScreenBuf(drawable, buffer, surface, traits);
  buffer->resize = tnxX11ResizeScreenDepthBuf;
  buffer->free = tnxX11FreeScreenDepthBuf;
  shareWithStencil(buffer);
}

}  // extern "C"
