// Loads the driver module from its file, as a server does, and again for each test.
#pragma once

#include "display/screen/screen_record.h"
#include "display/testing/test_mainboard.h"
#include "platform/driver_host/driver_host.h"

class LoadedDriver {
 public:
  explicit LoadedDriver(const HostSetup& setup = {}, const BoardSetup& board = {});
  ~LoadedDriver();

  int probe(int flags = 0) { return host->load(module(), flags); }
  bool preInit(int index = 0) { return host->preInit(index); }
  bool start(int index = 0) { return host->start(index); }
  void addDigitalDisplay(int width, int height);  // on a second connector, whose DDC line uses GPIO pins
  // All three steps, for each screen.
  bool run();

  XModuleData& module() const { return *symbol<XModuleData>("mirvoModuleData"); }
  template <class T>
  T* symbol(const char* name) const {
    return reinterpret_cast<T*>(find(name));
  }
  XScreen& screen(int index = 0) const { return host->screen(index); }
  MolenScreenPrivate& record(int index = 0) const { return *screenRecord(&screen(index)); }

  Machine machine;
  std::unique_ptr<DriverHost> host;

 private:
  void* find(const char* name) const;
  void* library;
};

// An integrated chip with a CRT on its VGA connector, which the BIOS lists.
BoardSetup integratedBoard(std::uint16_t deviceId = 0x5A41);
