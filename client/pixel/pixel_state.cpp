// Initialises and frees the pixel state of a context.
#include "client/context/context.h"
#include "client/context/pixel/color_tables.h"
#include "client/context/pixel/convolution_filters.h"
#include "client/pixel/histograms.h"

extern "C" {

void __glInitPixelState(ContextRecord* ctx) {
  const GLenum buffer = ctx->misc.visual.doubleBuffered ? GL_BACK : GL_FRONT;
  ctx->attribs.pixel = PixelModeAttribs{.readBuffer = buffer, .readBufferRequested = buffer};
  ctx->pixel.pack = ctx->pixel.unpack = PixelStoreModes{};
  __glInitHistogramState(ctx);
  __glInitMinmaxState(ctx);
  __glInitConvolutionState(ctx);
  __glInitColorTableState(ctx);
  __glInitZOXImagingState(ctx);
  for (GLenum map = GL_PIXEL_MAP_I_TO_I; map <= GL_PIXEL_MAP_A_TO_A; ++map) {
    ctx->imports.free(ctx->pixel.maps[map - GL_PIXEL_MAP_I_TO_I].values);
    __glInitDefaultPixelMap(ctx, map);
  }
}

void __glFreePixelState(ContextRecord* ctx) {
  const auto release = [ctx](float*& table) {
    ctx->imports.free(table);
    table = nullptr;
  };
  for (PixelMap& map : ctx->pixel.maps) release(map.values);
  PixelModifyState& modify = ctx->pixel.modify;
  for (float*& table : modify.rgbaTables) release(table);
  for (float*& table : modify.indexToRGBATables) release(table);
  release(modify.indexToIndexTable);
  modify.rgbaTablesValid = modify.indexToIndexValid = modify.indexToRGBAValid = false;
  __glFreeZOXImagingState(ctx);
  __glFreeConvolutionState(ctx);
  __glFreeColorTableState(ctx);
  __glFreeHistogramState(ctx);
  __glFreeMinmaxState(ctx);
}
}
