// What processes map of the device. A map is named by its offset, which is also the handle of the buffer that it shows.
#pragma once

#include "platform/kernel/bus.h"
#include "platform/kernel/file.h"

namespace machine {

// Counts a mapping of the calling process. 0 or a negative error.
int openMapping(KeFile* file, std::uint64_t offset, std::uint64_t length, bool writable);
void closeMapping(KeFile* file, std::uint64_t offset);
// All that the processes of a file have mapped.
void closeMappings(KeFile* file);

// Where the memory of a map lies, from `at` on.
BusPiece mapPiece(KeFile* file, std::uint64_t offset, std::uint64_t at, std::uint64_t length);

// The kernel's address of a map's memory, when the map is at least this large; else null.
std::uint8_t* mapMemory(KernelDevice* device, std::uint64_t offset, std::uint64_t size);

}  // namespace machine
