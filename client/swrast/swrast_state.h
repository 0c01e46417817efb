// The software rasteriser.
#pragma once

struct SoftRasterState {};
