// Draws images that are filtered or counted. Pixel transfer processes them as a whole, before clipping: a filter needs
// the image's own edges, and glHistogram and glMinmax count every pixel, visible or not.
#include "client/pixel/whole_images.h"

#include <memory>

#include "client/context/context.h"
#include "client/context/pixel/convolved_size.h"
#include "client/context/state/errors.h"
#include "client/pixel/buffer_scale.h"
#include "client/pixel/pixel_rectangles.h"
#include "client/pixel/span_pick.h"

namespace {

// RGBA of each pixel, 0 where nothing is written.
class Colors {
 public:
  Colors(ContextRecord* ctx, int width, int height)
      : width_(width),
        height_(height),
        memory_(ctx->imports.calloc(std::size_t(width) * std::size_t(height), 4 * sizeof(float)), ctx->imports.free) {
    if (!memory_) __glSetError(GL_OUT_OF_MEMORY);
  }
  explicit operator bool() const { return memory_ != nullptr; }
  const void* pixels() const { return memory_.get(); }

  void describe(PixelImage<std::uint8_t>& side) const {
    side = {.format = GL_RGBA,
            .type = GL_FLOAT,
            .image = static_cast<std::uint8_t*>(memory_.get()),
            .lineLength = width_,
            .imageHeight = height_,
            .alignment = 4};
  }

 private:
  const int width_, height_;
  const std::unique_ptr<void, void (*)(void*)> memory_;
};

PixelSpanInfo wholeImage(int width, int height) {
  PixelSpanInfo info{};
  info.width = width;
  info.height = height;
  info.depth = 1;
  info.zoomX = info.zoomY = 1;
  info.convolutionDimensions = 2;
  return info;
}

// Does a histogram or minmax with a sink discard the pixels?
bool endsInSink(const PixelState& pixel) {
  return (pixel.imagingOperations & IMAGING_HISTOGRAM && pixel.histogram.sink) ||
         (pixel.imagingOperations & IMAGING_MINMAX && pixel.minmax.sink);
}

}  // namespace

bool needsWholeImage(const ContextRecord* ctx, const PixelSpanInfo* info) {
  const bool counts = ctx->pixel.imagingOperations & (IMAGING_HISTOGRAM | IMAGING_MINMAX);
  return isColorFormat(info->dst.format) && (counts || filterOf(ctx, info));
}

void drawWholeImage(ContextRecord* ctx, int width, int height, GLenum format, GLenum type, const void* pixels,
                    int packed) {
  struct {
    int width, height;
  } shown{width, height};
  shrinkByConvolution(ctx, 2, format, shown);
  if (shown.width <= 0 || shown.height <= 0) return;
  const Colors colors(ctx, shown.width, shown.height);
  if (!colors) return;
  PixelSpanInfo info = wholeImage(width, height);
  info.src.format = format;
  info.src.type = type;
  info.src.image = static_cast<const std::uint8_t*>(pixels);
  __glLoadUnpackModes(ctx, &info, packed);
  colors.describe(info.dst);
  __glInitUnpacker(ctx, &info);
  __glInitPacker(ctx, &info);
  info.clampValues = !scalesToFloats(ctx);
  __glGenericPickCopyImage(ctx, &info, 1);
  if (!endsInSink(ctx->pixel)) drawTransferred(ctx, shown.width, shown.height, colors.pixels());
}

void copyWholeImage(ContextRecord* ctx, int x, int y, int width, int height) {
  const Colors colors(ctx, width, height);
  if (!colors) return;
  PixelSpanInfo info = wholeImage(width, height);
  __glInitReadImageSrcInfo(ctx, &info, GL_RGBA, x, y, width, height);
  info.zoomX = info.zoomY = 1;
  colors.describe(info.dst);
  if (__glClipReadPixels(ctx, &info)) {
    __glInitPacker(ctx, &info);
    readUntransferred(ctx, &info);
  }
  drawWholeImage(ctx, width, height, GL_RGBA, GL_FLOAT, colors.pixels(), 1);
}
