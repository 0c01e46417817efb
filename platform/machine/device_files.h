// The device file as a program has it: what /dev/dri/card0 would do if this computer had the card.
#pragma once

#include <sys/types.h>

#include <cstddef>

#include "platform/machine/bus_access.h"

namespace machine {

struct OpenDevice;

// A descriptor, or -1 with errno. The bus is all that the computer has, for administrators.
int openDevice(bool closeOnExec, bool bus = false);

// The device behind a descriptor, or null. Another process may have opened it: with `ask`, the descriptor is asked.
OpenDevice* useDevice(int descriptor, bool ask);
void doneWithDevice(OpenDevice* device);

int controlDevice(OpenDevice* device, unsigned long command, void* record);
int reachBus(OpenDevice* device, BusAccess& access);
void* mapDevice(OpenDevice* device, void* address, std::size_t length, int protection, int flags, off_t offset);

// Before a descriptor closes, and after a range of addresses was unmapped.
void forgetDescriptor(int descriptor);
void forgetMappings(void* address, std::size_t length);

}  // namespace machine
