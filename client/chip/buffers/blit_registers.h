// The 2D engine, which copies between surfaces and takes data from the packets.
#pragma once

#include "client/context/chip/packets.h"
#include "client/context/chip/registers.h"
#include "client/context/entry/device.h"

enum BlitRegister : std::uint32_t {
  REG_HOST_PATH = 0x130,
  REG_DESTINATION = 0x1404,  // address, pitch in bytes
  REG_DESTINATION_PITCH = 0x1408,
  REG_SOURCE_CORNER = 0x1434,
  REG_DESTINATION_CORNER = 0x1438,
  REG_HOST_SIZE = 0x143C,  // height, width
  REG_BLIT_CONTROL = 0x146C,
  REG_BLIT_SIZE = 0x1598,  // starts the copy
  REG_SOURCE = 0x15AC,
  REG_SOURCE_PITCH = 0x15B0,
  REG_BLIT_CLIP = 0x1640,  // left, right, top, bottom
  REG_PLANE_MASK = 0x16CC,
  REG_DESTINATION_TILES = 0x1700,
  REG_SOURCE_TILES = 0x1704,
  REG_HOST_DATA = 0x17C0,
  REG_HOST_BYTES = 0x17E4,
  REG_BLIT_CACHE = 0x342C,
};

// Before an upload: what the context has written so far goes its own way.
void startOwnBuffer(ContextRecord* ctx);
