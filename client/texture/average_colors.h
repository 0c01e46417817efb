// The average colour of a level, in the units of its stored channels. Only differences between levels count, so the
// sums are cut to shifts, which is exact for one colour all over.
#pragma once

#include "client/context/texture/texture_object.h"

#define AVERAGE_COLORS(AVERAGE)     \
  AVERAGE(__glAverageColorBGRA8)    \
  AVERAGE(__glAverageColorRGBA8)    \
  AVERAGE(__glAverageColorBGRX8)    \
  AVERAGE(__glAverageColorRGBX8)    \
  AVERAGE(__glAverageColorBGR8)     \
  AVERAGE(__glAverageColorRGB8)     \
  AVERAGE(__glAverageColor8)        \
  AVERAGE(__glAverageColorLA8)      \
  AVERAGE(__glAverageColorRGB565)   \
  AVERAGE(__glAverageColorARGB4444) \
  AVERAGE(__glAverageColorARGB1555) \
  AVERAGE(__glAverageColorRGB4)     \
  AVERAGE(__glAverageColorDXT3)     \
  AVERAGE(__glAverageColorDXT5)     \
  AVERAGE(__glAverageColorNOLT)

extern "C" {
#define AVERAGE(name) void name(TextureLevel* level);
AVERAGE_COLORS(AVERAGE)
#undef AVERAGE
}
