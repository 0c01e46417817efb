// Usage of the memory pools.
#pragma once

#include "kernel/kernel_device.h"

// Free bytes of each pool.
struct FreeSizes {
  std::uint32_t gart, visible, invisible, reserved;
};

// The caller must hold the pools' semaphore.
extern "C" void _tarnex_bufmeminfo(KernelDevice* device, BufferMemInfo* info, FreeSizes* free);
