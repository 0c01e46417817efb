// Average colour of a level, from sums of its texels. Only differences between levels matter, so channels keep their
// stored width, and shifts replace divisions.
#pragma once

#include "client/context/texture/texel_format.h"

using AverageProc = void (*)(TextureLevel* level);

extern "C" {
void __glAverageColorBGRA8(TextureLevel* level);
void __glAverageColorRGBA8(TextureLevel* level);
void __glAverageColorBGRX8(TextureLevel* level);
void __glAverageColorRGBX8(TextureLevel* level);
void __glAverageColorBGR8(TextureLevel* level);
void __glAverageColorRGB8(TextureLevel* level);
void __glAverageColor8(TextureLevel* level);
void __glAverageColorLA8(TextureLevel* level);
void __glAverageColorRGB565(TextureLevel* level);
void __glAverageColorARGB4444(TextureLevel* level);
void __glAverageColorARGB1555(TextureLevel* level);
void __glAverageColorRGB4(TextureLevel* level);  // DXT1
void __glAverageColorDXT3(TextureLevel* level);
void __glAverageColorDXT5(TextureLevel* level);
void __glAverageColorNOLT(TextureLevel* level);
}

// Null: levels of this format have no average colour.
AverageProc averageProcOf(TexelFormatId id);
