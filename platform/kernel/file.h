// An open device file, and what the module keeps for it behind the part that the kernel objects know.
#pragma once

#include <atomic>
#include <vector>

#include "kernel/kernel_device.h"

namespace machine {

// Pages of a process that the chip can reach.
struct LockedRange {
  std::uint64_t address;
  std::uint32_t pages;
  std::uint32_t memory;  // the shared pages now in their place; also the range's handle
  ApertureSlot* slot;    // in the chip's page table, or null
};

struct FileState : FilePrivate {
  int process;  // that opened it
  std::uint32_t magic;
  bool proven;                       // authenticated by its magic, not because authentication is off
  std::vector<DeviceMap*> mappings;  // one entry for each mapping of a process
  std::vector<LockedRange> lockedRanges;
  std::uint32_t deadClient;  // told to this client, which has yet to delete what the dead one left
  bool mayLockMemory;
};

}  // namespace machine

struct KeFile {
  machine::FileState* state = nullptr;
  std::atomic<bool> closing{false};  // ends the waits of this file's calls
};

namespace machine {

inline FileState& stateOf(KeFile* file) { return *file->state; }

}  // namespace machine
