// The polygon stipple as the rasterisers read it.
#include "client/context/context.h"

extern "C" void __glConvertStipple(ContextRecord* ctx) {
  RasterState& raster = ctx->misc.raster;
  raster.stippleHasHoles = false;
  for (int y = 0; y < 32; ++y) {
    const std::uint8_t* row = ctx->attribs.polygonStipple.pattern[y];
    const std::uint32_t word = std::uint32_t{row[0]} << 24 | row[1] << 16 | row[2] << 8 | row[3];
    raster.stippleWords[y] = word;
    if (word != 0xFFFFFFFF) raster.stippleHasHoles = true;
  }
}
