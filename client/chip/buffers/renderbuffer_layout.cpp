#include "client/context/chip/hook_routines.h"
#include "client/context/entry/draw_buf.h"

// Rows of whole tiles, which also suit a depth buffer. Renderbuffers have no other pixel sizes.
extern "C" void __TavikComputeBufferConfig(const BufferConfigRequest* request, BufferConfig* config) {
  if (request->bits != 16 && request->bits != 32) return;
  const auto width = static_cast<std::uint32_t>(request->width);
  config->pitchPixels = (width + 255) & ~255u;
  config->pitch = config->pitchPixels * request->bits / 8;
  config->alignedHeight = (request->height + 15) & ~15;
}
