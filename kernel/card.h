// Card detection and the registers that the kernel objects access directly.
#pragma once

#include "kernel/kernel_device.h"

// All return non-zero on success.
extern "C" {
int _lumox_IsDeviceSupported(KernelDevice* device);
int _lumox_CheckAGPCommand(KernelDevice* device);
int _lumox_EnableStereo(KernelDevice* device, int on);
}

enum BoardCode : std::uint32_t { boardIntegrated1 = 0x96010002, boardIntegrated2 = 0x96020002 };
