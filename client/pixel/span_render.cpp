// Draws rows to the framebuffer. Each pixel of an image covers a rectangle of the window, and each pixel of the window
// gets a fragment.
#include <algorithm>
#include <cstdlib>

#include "client/context/swrast/fragment_record.h"
#include "client/context/swrast/outputs.h"
#include "client/pixel/buffer_scale.h"
#include "client/pixel/span_framebuffer.h"
#include "client/pixel/span_procs.h"
#include "client/swrast/ownership.h"

namespace {

// Calls `draw(y)` for each row of the window that a row of the image covers.
void eachRow(PixelSpanInfo* info, auto draw) {
  const int endRow = int(info->y + info->zoomY);
  for (int row = info->startRow; row != endRow && info->rows; row += info->rowAdd) {
    --info->rows;
    draw(row);
  }
  info->startRow = endRow;
}

// Calls `begin(group)` once for each group of a row, and `store(x)` for each pixel that it covers.
template <bool zoomed>
void eachPixel(const PixelSpanInfo* info, auto begin, auto store) {
  int column = info->startCol;
  for (int i = 0; i < info->rowWidth && column != info->endCol; ++i) {
    const int end = column + (zoomed ? info->pixelArray[i] : info->colAdd);
    if (end != column) begin(i);
    for (; column != end; column += info->colAdd) store(column);
  }
}

std::uint32_t depthCode(const ContextRecord* ctx, double depth) {
  return std::uint32_t(truncateToInt64(double(ctx->entry.buffers.depth.scale) * depth));
}

// Without a draw buffer, whose alpha test still decides about depths, colours of fragments run from 0 to 1.
void setColor(const ContextRecord* ctx, FragmentRecord& fragment, const float color[4]) {
  const float* scale = ctx->procs.drawBufferRecord[0] ? ones : inverseBufferScale(ctx);
  for (int c = 0; c < 4; ++c) fragment.colour[c] = color[c] * scale[c];
  for (int i = 0; i < 4; ++i)
    if (hasOutput(ctx, i)) std::copy_n(fragment.colour, 4, fragment.outputColour[i]);
}

// `setGroup(fragment, i)` sets the values that depend on the group.
template <bool zoomed>
void renderFragments(ContextRecord* ctx, PixelSpanInfo* info, FragmentRecord& fragment, auto setGroup) {
  fragment.facing = 1;
  eachRow(info, [&](int y) {
    eachPixel<zoomed>(
        info, [&](int i) { setGroup(fragment, i); },
        [&](int x) {
          fragment.x = x;
          fragment.y = y;
          ctx->procs.drawPixelsStore(ctx, &fragment);
        });
  });
}

// `color(group, out)` computes the colour of a group of `components` elements.
template <bool zoomed, class Element, int components>
void renderColors(ContextRecord* ctx, PixelSpanInfo* info, const void* in, auto color) {
  const auto* from = static_cast<const Element*>(in);
  FragmentRecord fragment{};
  fragment.z = depthCode(ctx, ctx->attribs.current.rasterPosition.window[2]);
  renderFragments<zoomed>(ctx, info, fragment, [=](FragmentRecord& target, int i) {
    float value[4]{};
    color(from + i * components, value);
    setColor(ctx, target, value);
  });
}

template <bool zoomed>
void renderRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in) {
  renderColors<zoomed, float, 4>(ctx, info, in, [](const float* group, float* out) { std::copy_n(group, 4, out); });
}

// Bytes, converted by the lookup tables of pixel transfer.
template <bool zoomed, int components>
void renderBytes(ContextRecord* ctx, PixelSpanInfo* info, const void* in) {
  const float* scale = bufferScale(ctx);
  const float* const* tables = ctx->pixel.modify.rgbaLookup;
  renderColors<zoomed, std::uint8_t, components>(ctx, info, in, [=](const std::uint8_t* group, float* out) {
    for (int c = 0; c < 4; ++c)
      out[c] = scale[c] * tables[c][components == 1 ? group[0] : c < components ? group[c] : 255];
  });
}

template <bool zoomed, class Element>
void renderIndexes(ContextRecord* ctx, PixelSpanInfo* info, const void* in) {
  const ColorBufferRecord* record = ctx->procs.drawBufferRecord[0];
  const std::uint32_t mask = record ? record->maximum[RED] : 0;
  renderColors<zoomed, Element, 1>(ctx, info, in, [=](const Element* group, float* out) {
    if constexpr (std::is_same_v<Element, std::uint8_t>)
      out[0] = float(mask) * ctx->pixel.modify.indexLookup[*group];
    else if constexpr (std::is_same_v<Element, float>)
      out[0] = float(std::uint32_t(truncateToInt64(*group)) & mask);
    else
      out[0] = float(*group & mask);
  });
}

// Fragments of depths have the colour of the raster position.
template <bool zoomed, class Element>
void renderDepths(ContextRecord* ctx, PixelSpanInfo* info, const void* in) {
  const auto* from = static_cast<const Element*>(in);
  const float* scale = bufferScale(ctx);
  const float* color = ctx->attribs.current.rasterPosition.frontColor;
  const float scaled[4] = {color[0] * scale[0], color[1] * scale[1], color[2] * scale[2], color[3] * scale[3]};
  FragmentRecord fragment{};
  setColor(ctx, fragment, scaled);
  // Like the chip: the product is a float, whose rounding makes up for that of depths which were read before.
  const DepthBufferRecord& depth = ctx->entry.buffers.depth;
  const int shift = 32 - depth.bits;
  const auto largest = float(std::uint64_t{depth.scale} >> shift);
  renderFragments<zoomed>(ctx, info, fragment, [=](FragmentRecord& target, int i) {
    target.z = std::is_same_v<Element, float>
                   ? std::uint32_t(std::uint64_t(truncateToInt64(float(from[i]) * largest)) << shift)
                   : std::uint32_t(from[i]);
  });
}

// Writes one value for each pixel, if the row is linear in memory. False: the pixels must be stored one by one.
bool writeStencils(ContextRecord* ctx, const PixelSpanInfo* info, int y, auto valueOf) {
  const StencilBufferRecord& record = ctx->entry.buffers.stencil;
  DrawBuf* const surface = record.surface;
  const int count = std::min(info->rowWidth, std::abs(info->endCol - info->startCol));
  const int left = info->colAdd > 0 ? info->startCol : info->startCol - count + 1;
  if (!isPlainRow(ctx, surface, left, y, count)) return false;
  if (surface->partner) surface->partner->stencilUsed = true;
  const auto mask = std::uint8_t(ctx->attribs.stencil.writeMask[0]);
  const std::ptrdiff_t step = info->colAdd * std::ptrdiff_t{surface->bytesPerPixel};
  auto* place =
      static_cast<std::uint8_t*>(ctx->chip.stencilAddress(ctx, surface, info->startCol, y)) + record.valueByte;
  for (int i = 0; i < count; ++i, place += step) *place = std::uint8_t((*place & ~mask) | (valueOf(i) & mask));
  return true;
}

template <bool zoomed, class Element>
void renderStencils(ContextRecord* ctx, PixelSpanInfo* info, const void* in) {
  const auto* from = static_cast<const Element*>(in);
  StencilBufferRecord* record = &ctx->entry.buffers.stencil;
  const std::uint32_t ones = (1u << record->bits) - 1;
  const auto valueOf = [=](int i) {
    return (std::is_same_v<Element, float> ? std::uint32_t(truncateToInt64(double(from[i]))) : std::uint32_t(from[i])) &
           ones;
  };
  eachRow(info, [&](int y) {
    if (!zoomed && writeStencils(ctx, info, y, valueOf)) return;
    std::uint32_t value = 0;
    eachPixel<zoomed>(
        info, [&](int i) { value = valueOf(i); }, [&](int x) { record->store(ctx, record, x, y, value, 1); });
  });
}

}  // namespace

#define RENDER(name, zoomed, render, ...)                              \
  void name(ContextRecord* ctx, PixelSpanInfo* info, const void* in) { \
    render<zoomed __VA_OPT__(, ) __VA_ARGS__>(ctx, info, in);          \
  }
#define RENDERERS(name, render, ...)                    \
  RENDER(name, true, render __VA_OPT__(, ) __VA_ARGS__) \
  RENDER(name##2, false, render __VA_OPT__(, ) __VA_ARGS__)

extern "C" {
RENDERERS(__glSpanRenderRGBA, renderRGBA)
RENDERERS(__glSpanRenderRGBubyte, renderBytes, 3)
RENDERERS(__glSpanRenderRGBAubyte, renderBytes, 4)
RENDER(__glSpanRenderCIubyte3, true, renderBytes, 1)
RENDER(__glSpanRenderCIubyte4, false, renderBytes, 1)
RENDERERS(__glSpanRenderCI, renderIndexes, float)
RENDERERS(__glSpanRenderCIuint, renderIndexes, std::uint32_t)
RENDERERS(__glSpanRenderCIushort, renderIndexes, std::uint16_t)
RENDERERS(__glSpanRenderCIubyte, renderIndexes, std::uint8_t)
RENDERERS(__glSpanRenderDepth, renderDepths, float)
RENDERERS(__glSpanRenderDepthUint, renderDepths, std::uint32_t)
RENDERERS(__glSpanRenderStencil, renderStencils, float)
RENDERERS(__glSpanRenderStencilUshort, renderStencils, std::uint16_t)
RENDERERS(__glSpanRenderStencilUbyte, renderStencils, std::uint8_t)

void __glSpanRenderNOP(ContextRecord*, PixelSpanInfo*, const void*) {}
}
