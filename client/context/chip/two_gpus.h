// Two GPUs of one board draw together (TwoGpuState in drawable.h): what packets need that name one of them.
#pragma once

#include "client/context/chip/packets.h"
#include "client/context/entry/blit.h"

// They take turns with tiles.
std::uint32_t* writeTileTurns(std::uint32_t* out, std::uint32_t tileConfig);

// A copy of which each GPU does its share. The request and both of its sides are its own.
class SharedCopy {
 public:
  SharedCopy(const GLDrawable* drawable, const BlitRequest* whole);
  SharedCopy(const SharedCopy&) = delete;

  BlitRequest request;

 private:
  BltSurface source_, destination_;
};

extern "C" {
// Stores a word in memory once what stands before it is drawn.
std::uint32_t* __TavikMDornaWriteSemaphore(std::uint32_t* out, std::uint32_t base, std::uint32_t index,
                                           std::uint32_t value, PacketOpcode gpu);
// All that a copy covers.
void __TavikCalcFullRect(const BlitRequest* request, const BltSurface* surface, SurfaceRectangle* whole);
}
