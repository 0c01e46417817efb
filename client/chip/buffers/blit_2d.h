// Packets for copies on the 2D engine, called by __GLZOXBlt.
#pragma once

#include "client/context/entry/blit.h"

extern "C" {
std::uint32_t* __TavikColorBlt2DFunc(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request);
std::uint32_t* __TavikOverlayBlt2DFunc(GLDrawable* drawable, std::uint32_t* out, BlitRequest* request);
}
