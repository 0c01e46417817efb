// A fake of the OS layer and of the rest of the module: tests can inspect it and make calls fail.
#pragma once

#include <climits>
#include <map>
#include <string>
#include <vector>

#include "kernel/ioctl_handlers.h"
#include "kernel/module.h"

struct KeFile {
  FilePrivate* caller;
};

struct FakeSystem {
  // Set by the tests.
  std::uint32_t chip = 0x4E44;
  std::uint16_t subsystemVendor = 0x1002, subsystem = 0;
  bool administrator = false;
  bool mutexes = true;
  int allocations = INT_MAX;  // number of allocations that succeed
  int slots = INT_MAX;        // number of aperture slots that can be allocated
  int mtrr = 3;
  std::uint64_t pagesAt = 0x10003000;  // bus address of system pages

  // Read by the tests.
  std::map<void*, std::size_t> live;
  std::vector<std::string> log;
  int useCount = 0;
  int bridge = 0;  // acquired minus released
  int mtrrs = 0;
  std::uint64_t flushes = 0;

  KernelDriverInfo info{kernelInterfaceTag};
  std::vector<std::uint32_t> registers = std::vector<std::uint32_t>(0x4000);

  FakeSystem();
  ~FakeSystem();
  bool logged(const std::string& part) const;

  // These return what the system call would.
  int open(KeFile& file);
  int close(KeFile& file) { return tarnex_release(nullptr, &file); }
  template <class Record>
  int call(KeFile& file, std::uint32_t slot, Record&& record) {
    return tarnex_ioctl(nullptr, &file, slot, reinterpret_cast<Word>(&record));
  }
  int callBadly(KeFile& file, std::uint32_t slot) { return tarnex_ioctl(nullptr, &file, slot, 16); }

  // Setup that the X server does on a real system: registers and memory pools of `pages` pages; a PCI Express page
  // table.
  void makePools(std::uint32_t pages);
  void makePcie(std::uint32_t pages);
};

extern FakeSystem* fake;
