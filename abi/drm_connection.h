// A process's connection to the command ring and the indirect buffers.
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

  // Size of the mapped ring. Every client can overwrite the sizes in the control page, so these must not be used to
  // access memory.
  std::uint32_t ringSize;
  std::uint32_t alignmentMask;
};
