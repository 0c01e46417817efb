// Fills in the transfer's record for each kind of pixel rectangle.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/entry/pixel_window.h"
#include "client/context/state/color_indexes.h"
#include "client/pixel/pixel_rectangles.h"
#include "client/pixel/span_pick.h"

namespace {

// Starts at the raster position, in the directions of the zoom factors.
void placeAtRasterPosition(ContextRecord* ctx, PixelSpanInfo* info) {
  const PixelModeAttribs& modes = ctx->attribs.pixel;
  const float* position = ctx->attribs.current.rasterPosition.window;
  info->x = position[0];
  info->y = position[1];
  info->zoomX = modes.zoomX;
  info->colAdd = modes.zoomX > 0 ? 1 : -1;
  info->zoomY = ctx->entry.yInverted ? -modes.zoomY : modes.zoomY;
  // A pixel centre on the line between two pixels belongs to the upper one. If rows run downwards, that is the one
  // before the line; there the raster position is one epsilon before its exact position.
  if (ctx->entry.yInverted) info->y += 3 * ctx->misc.windowEpsilon;
  info->rowAdd = info->zoomY > 0 ? 1 : -1;
}

void readFrom(ContextRecord* ctx, PixelSpanInfo* info, int x, int y) {
  const PixelWindow window = readWindow(ctx);
  info->readX = float(x) + ctx->entry.originX;
  info->readY = ctx->entry.originY + float(window.yInverted ? std::int64_t{window.height} - y - 1 : y);
}

void readFramebuffer(ContextRecord* ctx, PixelSpanInfo* info) {
  info->src.format = drawsIndexes(ctx) ? GL_COLOR_INDEX : GL_RGBA;
  info->src.type = GL_FLOAT;
  info->src.elementSize = 4;
  info->src.components = drawsIndexes(ctx) ? 1 : 4;
  info->convolutionDimensions = 2;
}

void setDefaultFlags(PixelSpanInfo* info) {
  info->clampValues = info->scaledValues = true;
  info->zeroFillAlpha = info->clampToSignedRange = info->rawValues = false;
}

}  // namespace

extern "C" {

void __glInitDrawPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, GLenum format, GLenum type,
                            const void* pixels) {
  *info = {};
  placeAtRasterPosition(ctx, info);
  info->width = width;
  info->height = height;
  info->src.format = format;
  info->src.type = type;
  info->src.image = static_cast<const std::uint8_t*>(pixels);
  info->dst.format = format == GL_COLOR_INDEX && !drawsIndexes(ctx) ? GL_RGBA : format;
  info->dst.type = GL_INT;
  info->dst.elementSize = 4;
  info->convolutionDimensions = 2;
}

void __glInitCopyPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int x, int y, int width, int height,
                            GLenum format) {
  *info = {};
  placeAtRasterPosition(ctx, info);
  readFrom(ctx, info, x, y);
  info->width = width;
  info->height = height;
  readFramebuffer(ctx, info);
  info->dst.format = format;
  info->dst.type = GL_FLOAT;
  info->dst.elementSize = 4;
  setDefaultFlags(info);
}

void __glInitReadPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int x, int y, int width, int height, GLenum format,
                            GLenum type, void* pixels) {
  *info = {};
  readFrom(ctx, info, x, y);
  info->width = width;
  info->height = height;
  info->zoomX = 1;
  readFramebuffer(ctx, info);
  info->dst.format = format;
  info->dst.type = type;
  info->dst.image = static_cast<std::uint8_t*>(pixels);
  __glLoadPackModes(ctx, info);
  if (!ctx->pixel.pack.rowLength && isColorFormat(format))
    info->dst.lineLength = std::max(0, info->dst.lineLength + ctx->pixel.convolution2DWidthChange);
}

void __glInitImagePack(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, GLenum format, GLenum type,
                       void* data) {
  info->width = width;
  info->height = height;
  info->depth = 1;
  info->zoomX = 1;
  info->convolutionDimensions = 2;
  info->src.alignment = 4;
  info->dst.format = format;
  info->dst.type = type;
  info->dst.image = static_cast<std::uint8_t*>(data);
  __glLoadPackModes(ctx, info);
}

void __glInitReadImageSrcInfo(ContextRecord* ctx, PixelSpanInfo* info, GLenum internalFormat, int x, int y, int width,
                              int height) {
  readFrom(ctx, info, x, y);
  info->width = width;
  info->height = height;
  info->x = 0;
  info->zoomX = ctx->attribs.pixel.zoomX;
  info->zoomY = ctx->attribs.pixel.zoomY;
  readFramebuffer(ctx, info);
  switch (internalFormat) {
    case GL_DEPTH_COMPONENT:
    case GL_DEPTH_COMPONENT16:
    case GL_DEPTH_COMPONENT24:
    case GL_DEPTH_COMPONENT32:
      info->src.format = GL_DEPTH_COMPONENT;
      info->src.components = 1;
  }
  __glLoadUnpackModes(ctx, info, 1);
}
}
