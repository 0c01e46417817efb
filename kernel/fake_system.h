// The rest of the module and the system below it, small enough to look into and to let fail.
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
  // What the tests set.
  std::uint32_t chip = 0x4E44;
  std::uint16_t subsystemVendor = 0x1002, subsystem = 0;
  bool administrator = false;
  bool mutexes = true;
  int allocations = INT_MAX;  // this many succeed
  int slots = INT_MAX;        // of apertures
  int mtrr = 3;
  std::uint64_t pagesAt = 0x10003000;  // where the next system pages lie on the bus

  // What they read.
  std::map<void*, std::size_t> live;
  std::vector<std::string> log;
  int useCount = 0;
  int bridge = 0;  // times acquired, less times released
  int mtrrs = 0;
  std::uint64_t flushes = 0;

  KernelDriverInfo info{kernelInterfaceTag};
  std::vector<std::uint32_t> registers = std::vector<std::uint32_t>(0x4000);

  FakeSystem();
  ~FakeSystem();
  bool logged(const std::string& part) const;

  // Results as the caller sees them.
  int open(KeFile& file);
  int close(KeFile& file) { return tarnex_release(nullptr, &file); }
  template <class Record>
  int call(KeFile& file, std::uint32_t slot, Record&& record) {
    return tarnex_ioctl(nullptr, &file, slot, reinterpret_cast<Word>(&record));
  }
  int callBadly(KeFile& file, std::uint32_t slot) { return tarnex_ioctl(nullptr, &file, slot, 16); }

  // As the X server would: memory pools of `pages` pages, registers, AGP or PCI Express.
  void makePools(std::uint32_t pages);
  void makePcie(std::uint32_t pages);
};

extern FakeSystem* fake;
