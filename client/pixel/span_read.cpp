// Rows out of the framebuffer. Colours come in the buffer's range.
#include "client/core/context.h"
#include "client/pixel/span_framebuffer.h"

namespace {

// The first pixel's place; the row's pixels lie next to each other, or as far apart as a shrunken image skips.
struct ReadPlace {
  int x, y;
  explicit ReadPlace(const PixelSpanInfo* info) : x(int(info->readX)), y(int(info->readY)) {}
};

template <bool thinned, class Element>
void readEach(const PixelSpanInfo* info, void* out, int components, auto fetch) {
  ReadPlace place(info);
  auto* to = static_cast<Element*>(out);
  for (int i = 0; i < info->width; ++i, to += components) {
    fetch(place.x, place.y, to);
    place.x += thinned ? info->pixelArray[i] : 1;
  }
}

template <bool thinned>
void readColors(ContextRecord* ctx, const PixelSpanInfo* info, void* out, int components) {
  ColorBufferRecord* record = ctx->procs.readBufferRecord;
  readEach<thinned, float>(info, out, components, [=](int x, int y, float* to) {
    float color[4]{};
    record->fetch(ctx, record, x, y, color);
    for (int c = 0; c < components; ++c) to[c] = color[c];
  });
}

template <bool thinned>
void readDepths(ContextRecord* ctx, const PixelSpanInfo* info, void* out) {
  DepthBufferRecord* record = &ctx->entry.buffers.depth;
  const float unit = 1.0f / float(record->scale >> (32 - record->bits));
  readEach<thinned, float>(info, out, 1, [=](int x, int y, float* to) {
    const float depth = float(record->fetch(ctx, record, x, y)) * unit;
    *to = !thinned && depth > 1 ? 1 : depth;
  });
}

// In all 32 bits.
template <bool thinned>
void readDepthCodes(ContextRecord* ctx, const PixelSpanInfo* info, void* out) {
  DepthBufferRecord* record = &ctx->entry.buffers.depth;
  readEach<thinned, std::uint32_t>(info, out, 1, [=](int x, int y, std::uint32_t* to) {
    *to = record->fetch(ctx, record, x, y) << (32 - record->bits);
  });
}

template <bool thinned>
void readStencils(ContextRecord* ctx, const PixelSpanInfo* info, void* out) {
  StencilBufferRecord* record = &ctx->entry.buffers.stencil;
  readEach<thinned, float>(info, out, 1,
                           [=](int x, int y, float* to) { *to = float(record->fetch(ctx, record, x, y)); });
}

}  // namespace

extern "C" {

void __glSpanReadRGBA2(ContextRecord* ctx, PixelSpanInfo* info, void* out) {
  ColorBufferRecord* record = ctx->procs.readBufferRecord;
  const ReadPlace place(info);
  record->readSpan(ctx, record, place.x, place.y, static_cast<float(*)[4]>(out), info->width);
}

#define READ(name, read) \
  void name(ContextRecord* ctx, PixelSpanInfo* info, void* out) { read; }
READ(__glSpanReadRGBA, readColors<true>(ctx, info, out, 4))
READ(__glSpanReadCI, readColors<true>(ctx, info, out, 1))
READ(__glSpanReadCI2, readColors<false>(ctx, info, out, 1))
READ(__glSpanReadDepth, readDepths<true>(ctx, info, out))
READ(__glSpanReadDepth2, readDepths<false>(ctx, info, out))
READ(__glSpanReadDepthUint, readDepthCodes<true>(ctx, info, out))
READ(__glSpanReadDepthUint2, readDepthCodes<false>(ctx, info, out))
READ(__glSpanReadStencil, readStencils<true>(ctx, info, out))
READ(__glSpanReadStencil2, readStencils<false>(ctx, info, out))
}
