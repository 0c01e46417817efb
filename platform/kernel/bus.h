// The machine's 32-bit bus address space, as the chip and the kernel see it. System pages are in one shared file that
// every process can map, video memory and registers in two others. The AGP aperture or PCI Express window maps system
// pages a second time, in any order.
#pragma once

#include <cstddef>
#include <cstdint>

namespace machine {

constexpr std::uint32_t pageSize = 4096;

constexpr std::uint32_t ramStart = 0x10000000, ramSize = 0x60000000;
constexpr std::uint32_t videoStart = 0x80000000, videoLimit = 0x40000000;
constexpr std::uint32_t gartStart = 0xE0000000, gartLimit = 0x10000000;
constexpr std::uint32_t registersStart = 0xFE000000, registersSize = 0x10000;
constexpr std::uint32_t romStart = registersStart + registersSize, romSize = 0x10000;  // the card's BIOS

// A contiguous part of the bus for other processes: a file that they get, and the offset in it.
enum class BusFile : std::uint32_t { ram, video, registers, count };
struct BusPiece {
  BusFile file;
  std::uint64_t offset;
  std::uint64_t length;  // contiguous bytes from there on
};

// False: out of memory.
bool createBus(std::uint32_t videoSize);
int busFile(BusFile file);
std::uint32_t videoSize();

// Convert a bus address to the kernel's pointer and back. Nothing is checked, and unused addresses read as 0.
std::uint8_t* busMemory(std::uint32_t address);
std::uint32_t busAddress(const void* memory);

// The memory at an address, at most `length` bytes of it. Length 0: there is none.
BusPiece busPiece(std::uint32_t address, std::uint64_t length);

// Allocates contiguous system pages, cleared. Returns their bus address; 0: out of memory.
std::uint32_t allocatePages(std::uint32_t count);
void freePages(std::uint32_t address, std::uint32_t count);
std::uint32_t pagesInUse();

// Map pages into the AGP aperture or PCI Express window, and unmap them.
bool mapInGart(std::uint32_t gartAddress, std::uint32_t pages, std::uint32_t count);
void unmapFromGart(std::uint32_t gartAddress, std::uint32_t count);

}  // namespace machine
