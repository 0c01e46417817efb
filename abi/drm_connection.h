// One process's view of the command ring and of the indirect buffers.
#pragma once

#include "abi/ring_control_block.h"

struct DRMConnectionParams {
  std::int32_t fd;
  volatile std::uint32_t* registers;
  Word controlHandle;
  Word ringHandle;
  Word buffersHandle;
  std::uint32_t bufferCount;
  std::uint32_t bufferSize;  // bytes
  Word buffersOffset;        // chip's address of the first buffer
};

struct IndirectBuffer {
  std::uint32_t* owner;
  Stamp* age;
  std::uint32_t reserved;
  std::uint32_t* address;
  std::uint32_t size;  // bytes
  std::uint32_t chipAddress;
};

struct IndirectBufferList {
  std::uint32_t count;
  IndirectBuffer buffers[];
};

struct DRMConnection {
  std::int32_t fd;
  volatile std::uint32_t* registers;  // registers[byte offset / 4]
  RingState* state;
  std::uint32_t* ring;
  RingControlBlock* control;
  IndirectBufferList* buffers;
  std::int32_t skipIdle;  // integrated chipsets: an idle wait writes no packet

  // What was mapped. Every client can write to the sizes in the control page, so they must not index memory.
  std::uint32_t ringSize;
  std::uint32_t alignmentMask;
};
