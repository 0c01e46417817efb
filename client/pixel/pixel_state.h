// Pixel transfers and imaging.
#pragma once

struct PixelState {};
