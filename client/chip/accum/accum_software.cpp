// The accumulation buffer on the CPU, if the chip cannot access it. Colours are read from the chip's buffers as a whole
// image, which is much faster than pixel by pixel.
#include <algorithm>
#include <memory>
#include <utility>

#include "client/chip/accum/accum_procs.h"
#include "client/context/context.h"
#include "client/context/entry/pixel_window.h"
#include "client/swrast/accum_rows.h"

namespace {

// Resets the pixel transfer modes, so that colours are read unchanged whatever the application has set.
class __glZOXAccumSavePixelState {
 public:
  explicit __glZOXAccumSavePixelState(ContextRecord* ctx)
      : ctx_(ctx),
        modes_(ctx->attribs.pixel),
        pack_(std::exchange(ctx->pixel.pack, {.alignment = 1})),
        operations_(std::exchange(ctx->pixel.imagingOperations, 0)),
        modifies_(std::exchange(ctx->pixel.modify.modifyRGBA, false)) {
    PixelModeAttribs& modes = ctx->attribs.pixel;
    modes.mapColor = false;
    std::fill_n(modes.scale, 4, 1.0f);
    std::fill_n(modes.bias, 4, 0.0f);
  }
  ~__glZOXAccumSavePixelState() {
    ctx_->attribs.pixel = modes_;
    ctx_->pixel.pack = pack_;
    ctx_->pixel.imagingOperations = operations_;
    ctx_->pixel.modify.modifyRGBA = modifies_;
  }
  __glZOXAccumSavePixelState(const __glZOXAccumSavePixelState&) = delete;
  __glZOXAccumSavePixelState& operator=(const __glZOXAccumSavePixelState&) = delete;

 private:
  ContextRecord* ctx_;
  const PixelModeAttribs modes_;
  const PixelStoreModes pack_;
  const std::uint32_t operations_;
  const bool modifies_;
};

// Combines the accumulation buffer with the colours of the read buffer: combine(old value, colour) returns the new
// value.
void readInto(ContextRecord* ctx, const AccumBufferRecord* record, float value, auto combine) {
  const auto& clip = ctx->vertex.transform.clipBox;
  const int width = clip.x1 - clip.x0, height = clip.y1 - clip.y0;
  if (width <= 0 || height <= 0) return;
  const std::size_t rowBytes = std::size_t(width) * 4;
  const std::unique_ptr<void, void (*)(void*)> memory(ctx->imports.calloc(std::size_t(height), rowBytes),
                                                      ctx->imports.free);
  auto* const picture = static_cast<const std::uint8_t*>(memory.get());
  if (!picture) return;
  const bool fromTop = ctx->entry.yInverted;
  const int x = clip.x0 - int(ctx->entry.originX), y = clip.y0 - int(ctx->entry.originY);
  {
    const __glZOXAccumSavePixelState plain(ctx);
    ctx->procs.readPixels(ctx, x, fromTop ? drawWindow(ctx).height - y - height : y, width, height, GL_RGBA,
                          GL_UNSIGNED_BYTE, memory.get());
  }
  std::int16_t values[256];
  for (int i = 0; i < 256; ++i) values[i] = toAccum(static_cast<float>(i) * value * accumOne / 255);
  eachAccumRow(ctx, record, [&](AccumPixel* row, int at, int count) {
    const int line = fromTop ? clip.y1 - 1 - at : at - clip.y0;
    const std::uint8_t* from = picture + std::size_t(line) * rowBytes;
    for (int i = 0; i < count; ++i)
      for (int c = 0; c < 4; ++c) row[i][c] = combine(row[i][c], values[*from++]);
  });
}

}  // namespace

extern "C" {

int __glZOXAccumPick(ContextRecord*, AccumBufferRecord* record) { return record->surface != nullptr; }

void __glZOXAccumLoad(ContextRecord* ctx, AccumBufferRecord* record, float value) {
  readInto(ctx, record, value, [](std::int16_t, std::int16_t color) { return color; });
}
void __glZOXAccumAccumulate(ContextRecord* ctx, AccumBufferRecord* record, float value) {
  readInto(ctx, record, value, addAccum);
}

// These do not read the colour buffers, so they need no image.
void __glZOXAccumClear(ContextRecord* ctx, AccumBufferRecord* record) { __glClearAccumBuffer(ctx, record); }
void __glZOXAccumRet(ContextRecord* ctx, AccumBufferRecord* record, float value) {
  __glAccumReturn(ctx, record, value);
}
void __glZOXAccumMult(ContextRecord* ctx, AccumBufferRecord* record, float value) { __glAccumMult(ctx, record, value); }
void __glZOXAccumAdd(ContextRecord* ctx, AccumBufferRecord* record, float value) { __glAccumAdd(ctx, record, value); }
}
