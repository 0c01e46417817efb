// Setting the device up and taking it down, and what both ends need of the other objects.
#pragma once

#include "kernel/kernel_device.h"

extern "C" {
int tarnex_setup_dev(KernelDevice* device);
void tarnex_takedown(KernelDevice* device);

// Frees the buffers that their files gave back while some process still mapped them, as far as none does any more.
// Answers how many.
int tarnex_free_dead_queues(KernelDevice* device);

void _tarnex_release_agp(KernelDevice* device);
}
