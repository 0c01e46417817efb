#include "display/on_host/loaded_driver.h"

#include <dlfcn.h>

#include <stdexcept>

#include "display/dolm/chip_registers.h"

BoardSetup integratedBoard(std::uint16_t deviceId) {
  return {.deviceId = deviceId, .megabytes = 32, .pictureMegabytes = 32};
}

LoadedDriver::LoadedDriver(const HostSetup& setup, const BoardSetup& board)
    : machine(board), host(std::make_unique<DriverHost>(setup)) {
  library = openDriver(DRIVER_FOLDER);
  machine.bios.addVgaConnector();
  machine.ddc[regDdcMonitorId] = EdidDisplay(1024, 768, false);
}

LoadedDriver::~LoadedDriver() {
  host.reset();
  dlclose(library);
}

void LoadedDriver::addDigitalDisplay(int width, int height) {
  BiosImage& bios = machine.bios;
  bios.putHalf(bios.header() + 0x50, bios.add({1, 2, 0x01, 0x21, 0, 0x10, 0x45, 7, 0, 0}));
  bios.putHalf(bios.header() + 0x70, bios.add({0, 0, 1, 7, 0x6C, 0, 3, 5}));
  machine.pins = {{.first = 0x1B0, .clock = 3, .data = 5, .display = EdidDisplay(width, height, true)}};
}

void* LoadedDriver::find(const char* name) const {
  void* found = dlsym(library, name);
  if (!found) throw std::runtime_error(std::string("no symbol ") + name);
  return found;
}

bool LoadedDriver::run() {
  const int count = probe();
  for (int i = 0; i < count; i++)
    if (!preInit(i)) return false;
  for (int i = 0; i < count; i++)
    if (!start(i)) return false;
  return count > 0;
}
