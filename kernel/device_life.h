// Setup and takedown of the device, and the routines of other objects that they call.
#pragma once

#include "kernel/kernel_device.h"

extern "C" {
int tarnex_setup_dev(KernelDevice* device);
void tarnex_takedown(KernelDevice* device);

// Frees buffers on the dead list that no process maps any more. Returns their number.
int tarnex_free_dead_queues(KernelDevice* device);

void _tarnex_release_agp(KernelDevice* device);
}
