// What the chip sees behind a GPU address: video memory and system pages through the address windows that its registers
// set up. The bytes are the caller's: shared memory in the machine, plain vectors in tests.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/chip/registers.h"

namespace chip {

class Memory {
 public:
  Memory(const Registers& registers, std::span<std::byte> video, bool pageTable)
      : registers(registers), video(video), pageTable(pageTable) {}

  // System memory at a bus address. The chip must not be running: Chip::attachMemory sees to it.
  void attach(std::uint32_t busAddress, std::span<std::byte> bytes);
  void detach(std::uint32_t busAddress);

  // The bytes at a GPU address, in one piece; null when any of them lies outside the windows, or when the page table
  // scatters them.
  std::byte* at(std::uint32_t address, std::size_t size) const;
  bool reaches(std::uint32_t address, std::size_t size) const;
  // These follow scattered pages too. False: some byte lies outside; nothing was written then.
  bool read(std::uint32_t address, void* to, std::size_t size) const;
  bool write(std::uint32_t address, const void* from, std::size_t size) const;

  // One word that a program may be waiting for: everything written before it is visible when it is.
  bool publish(std::uint32_t address, std::uint32_t value) const;

  std::span<std::byte> videoMemory() const { return video; }

  // The bus-interface registers of the page table (PCI Express), reached through an index and a data register.
  struct PageTable {
    bool on = false;
    std::uint32_t table = 0, first = 0, last = 0, spare = 0;
  } pages;

 private:
  struct Piece {
    std::byte* bytes;
    std::size_t size;  // how far it goes on in one piece
  };
  struct BusMemory {
    std::uint32_t address;
    std::span<std::byte> bytes;
  };
  Piece find(std::uint32_t address) const;
  Piece findBus(std::uint64_t address) const;

  const Registers& registers;
  std::span<std::byte> video;
  bool pageTable;
  std::vector<BusMemory> bus;
};

// A stretch of GPU memory as one piece, for surfaces and textures: in place where it can be, else a gathered copy that
// goes back when the view ends. Empty when a byte of it lies outside the windows.
class MemoryView {
 public:
  enum Access { readOnly, readWrite };
  MemoryView() = default;
  MemoryView(const Memory& memory, std::uint32_t address, std::size_t size, Access access);
  MemoryView(MemoryView&& other) noexcept { *this = static_cast<MemoryView&&>(other); }
  MemoryView& operator=(MemoryView&& other) noexcept;
  ~MemoryView() { giveBack(); }

  explicit operator bool() const { return start != nullptr; }
  std::byte* data() const { return start; }
  std::size_t size() const { return length; }

 private:
  void giveBack();
  const Memory* memory = nullptr;
  std::byte* start = nullptr;
  std::size_t length = 0;
  std::uint32_t address = 0;
  Access access = readOnly;
  std::vector<std::byte> gathered;
};

}  // namespace chip
