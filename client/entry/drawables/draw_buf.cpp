#include "client/context/entry/draw_buf.h"

#include <bit>

#include "client/context/entry/framebuffer_objects.h"

extern "C" {

// Keeps the procedures and the kind of the buffer (windowSized, multisampled).
void __glInitDrawBuf(DrawBuf* buffer, std::uint32_t bits) {
  buffer->bitsPerPixel = bits;
  buffer->bytesPerPixel = bits ? (bits - 1) / 8 + 1 : 0;
  buffer->bytesPerPixelLog2 = buffer->bytesPerPixel ? std::bit_width(buffer->bytesPerPixel) - 1 : 0;
  buffer->renderable = false;
  buffer->partner = nullptr;
  buffer->width = buffer->height = 0;
  buffer->pitch = buffer->pitchPixels = 0;
  buffer->cpuBase = buffer->cpuAddress = nullptr;
  buffer->memory = 0;
  buffer->screenBuffer = buffer->mapped = false;
  buffer->mapping = {};
}

void __glSetupDrawBufFromBufConfig(DrawBuf* buffer, const BufferConfig* config) {
  buffer->alignedHeight = config->alignedHeight;
  buffer->pitchPixels = config->pitchPixels;
  buffer->pitch = config->pitch;
  buffer->tileFlags = config->tileFlags;
}

void __glSetupDrawBufFromVirtSurf(DrawBuf* buffer, VirtSurf* storage) {
  buffer->chipAddress = __glZOXVirtSurfGetHWAddr(storage);
  buffer->memory = 0;
}

}  // extern "C"
