#pragma once

#include "kernel/kernel_device.h"

// Holds the semaphore of the pools, which guards the bridge and the list of its memory, unless the caller does.
class PoolsLock {
 public:
  explicit PoolsLock(KernelDevice* device, int locked = 0) : os(locked ? nullptr : device->os) {
    if (os) __ke_down_struct_sem(os, kePools);
  }
  ~PoolsLock() {
    if (os) __ke_up_struct_sem(os, kePools);
  }
  PoolsLock(const PoolsLock&) = delete;

 private:
  KernelDriverInfo* os;
};

// The entry stays good only as long as the caller holds the lock.
AgpMemoryEntry* drm_agp_lookup_entry(KernelDevice* device, Word handle);
