#pragma once

#include "kernel/kernel_device.h"

namespace machine {

// Shows pages of a process to the chip through its page table. The chip's address of the first, or 0 without room.
std::uint32_t bindPagesForChip(KernelDevice* device, std::uint32_t address, std::uint32_t count, ApertureSlot*& slot);
void unbindPagesFromChip(KernelDevice* device, ApertureSlot* slot);

}  // namespace machine
