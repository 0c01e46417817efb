// The life of a context's pixel state.
#include "client/core/context.h"
#include "client/core/optional.h"

#define INIT(STEP)               \
  STEP(__glInitHistogramState)   \
  STEP(__glInitMinmaxState)      \
  STEP(__glInitConvolutionState) \
  STEP(__glInitColorTableState)  \
  STEP(__glInitZOXImagingState)

#define FREE(STEP)               \
  STEP(__glFreeZOXImagingState)  \
  STEP(__glFreeConvolutionState) \
  STEP(__glFreeColorTableState)  \
  STEP(__glFreeHistogramState)   \
  STEP(__glFreeMinmaxState)

extern "C" {
#define ROUTINE(name) void name(ContextRecord* ctx);
INIT(ROUTINE)
FREE(ROUTINE)
#undef ROUTINE
#define ROUTINE(name) OPTIONAL(name)
INIT(ROUTINE)
FREE(ROUTINE)
#undef ROUTINE

void __glInitPixelState(ContextRecord* ctx) {
  const GLenum buffer = ctx->misc.visual.doubleBuffered ? GL_BACK : GL_FRONT;
  ctx->attribs.pixel = PixelModeAttribs{.readBuffer = buffer, .readBufferRequested = buffer};
  ctx->pixel.pack = ctx->pixel.unpack = PixelStoreModes{};
#define STEP(init) callOptional(init, ctx);
  INIT(STEP)
#undef STEP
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
#define STEP(release) callOptional(release, ctx);
  FREE(STEP)
#undef STEP
}
}
