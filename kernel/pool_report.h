// How full the memory pools are.
#pragma once

#include "kernel/kernel_device.h"

// Bytes.
struct FreeSizes {
  std::uint32_t gart, visible, invisible, reserved;
};

// The caller holds the semaphore of the pools.
extern "C" void _tarnex_bufmeminfo(KernelDevice* device, BufferMemInfo* info, FreeSizes* free);
