#pragma once

#include "kernel/kernel_device.h"

// Holds the pools' semaphore, which guards the bridge and the list of AGP memory. `locked`: the caller already holds
// it.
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

// The entry is valid only while the caller holds the lock.
AgpMemoryEntry* drm_agp_lookup_entry(KernelDevice* device, Word handle);
