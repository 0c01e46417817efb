#pragma once

#include "abi/memory_kinds.h"
#include "kernel/kernel_device.h"

constexpr std::uint32_t pageSize = 4096;

// Kinds 4 to 6 of a BufferRequest: the mask memories on the chip, allocated in blocks.
struct CachePool {
  ApertureManager* KernelDevice::*aperture;
  MaskRamSize KernelDevice::*size;
  const char* name;
};
constexpr CachePool cachePools[] = {{&KernelDevice::zMaskAperture, &KernelDevice::zMaskSize, "ZMask"},
                                    {&KernelDevice::hiZAperture, &KernelDevice::hiZSize, "HiZ"},
                                    {&KernelDevice::cMaskAperture, &KernelDevice::cMaskSize, "CMask"}};

// Both return 0 or a negative error. If they fail, everything is freed again.
int create_buffer_queue(FilePrivate* caller, std::uint64_t pages, std::uint32_t pageAlignment, std::uint32_t kind,
                        bool fromTop, BufferQueue** out);
int alloc_cache_ram(FilePrivate* caller, std::uint64_t blocks, std::uint32_t kind, bool fromTop, BufferQueue** out);
