#pragma once

#include "kernel/kernel_device.h"

namespace machine {

// Maps pages for the chip in its page table and returns the chip's address of the first one. `slot` null: no room.
std::uint32_t bindPagesForChip(KernelDevice* device, std::uint32_t address, std::uint32_t count, ApertureSlot*& slot);
void unbindPagesFromChip(KernelDevice* device, ApertureSlot* slot);

}  // namespace machine
