// An open device file. FileState extends the part that the module's own objects know.
#pragma once

#include <atomic>
#include <vector>

#include "kernel/kernel_device.h"

namespace machine {

// Pages of a process that the chip can access.
struct LockedRange {
  std::uint64_t address;
  std::uint32_t pages;
  std::uint32_t memory;  // bus address of the shared pages that replace them; also the range's handle
  ApertureSlot* slot;    // in the chip's page table, or null
};

struct FileState : FilePrivate {
  int process;  // that opened the file
  std::uint32_t magic;
  bool proven;                       // authenticated by its magic, not because authentication is off
  std::vector<DeviceMap*> mappings;  // one entry for each mapping of a process
  std::vector<LockedRange> lockedRanges;
  std::uint32_t deadClient;  // a dead client whose textures this one was told to delete
  bool mayLockMemory;
};

}  // namespace machine

struct KeFile {
  machine::FileState* state = nullptr;
  std::atomic<bool> closing{false};  // ends blocked calls on this file
};

namespace machine {

inline FileState& stateOf(KeFile* file) { return *file->state; }

}  // namespace machine
