// Memory of the device that processes can map. A map is identified by its offset, which is also the handle of its
// buffer.
#pragma once

#include "platform/kernel/bus.h"
#include "platform/kernel/file.h"

namespace machine {

// Registers a mapping of the calling process. Returns 0 or a negative error.
int openMapping(KeFile* file, std::uint64_t offset, std::uint64_t length, bool writable);
void closeMapping(KeFile* file, std::uint64_t offset);
// Removes all mappings made with this file.
void closeMappings(KeFile* file);

// The memory of a map, from offset `at` on.
BusPiece mapPiece(KeFile* file, std::uint64_t offset, std::uint64_t at, std::uint64_t length);

// The kernel's pointer to the memory of a map. Null: no such map, or it is smaller than `size`.
std::uint8_t* mapMemory(KernelDevice* device, std::uint64_t offset, std::uint64_t size);

}  // namespace machine
