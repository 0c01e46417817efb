// AGP memory. `locked`: the caller already holds the pools' semaphore.
#pragma once

#include "kernel/kernel_device.h"

extern "C" {
AgpMemoryEntry* tarnex_agpsup_alloc(KernelDevice* device, std::uint64_t bytes, std::uint32_t type, int* error,
                                    int locked);
void tarnex_agpsup_free(KernelDevice* device, AgpMemoryEntry* entry, int locked);
}
