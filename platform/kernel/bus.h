// The machine's memory as the chip and the kernel see it: 32-bit bus addresses. Ordinary pages lie in one shared file
// that every process can map, the card's video memory and its registers in two more; the AGP aperture and the PCI
// Express window show ordinary pages a second time, in an order of their own.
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

// Where a piece of the bus lies for other processes: a file that goes to them and the place in it.
enum class BusFile : std::uint32_t { ram, video, registers, count };
struct BusPiece {
  BusFile file;
  std::uint64_t offset;
  std::uint64_t length;  // that lies there in one piece
};

// False without memory.
bool createBus(std::uint32_t videoSize);
int busFile(BusFile file);
std::uint32_t videoSize();

// The kernel's address of a bus address and back. Nothing is checked, and reading where nothing lies gives zeros.
std::uint8_t* busMemory(std::uint32_t address);
std::uint32_t busAddress(const void* memory);

// What lies at an address, at most `length` bytes of it; length 0 where nothing does.
BusPiece busPiece(std::uint32_t address, std::uint64_t length);

// Runs of ordinary pages, cleared. The address of a run, or 0 without room.
std::uint32_t allocatePages(std::uint32_t count);
void freePages(std::uint32_t address, std::uint32_t count);
std::uint32_t pagesInUse();

// Shows pages in the AGP aperture or the PCI Express window, and takes them out again.
bool showInGart(std::uint32_t gartAddress, std::uint32_t pages, std::uint32_t count);
void hideFromGart(std::uint32_t gartAddress, std::uint32_t count);

}  // namespace machine
