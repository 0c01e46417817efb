#include "display/testing/board.h"

#include <cstdlib>
#include <cstring>

BoardOptions::BoardOptions() { std::memcpy(options, MolenOptions, sizeof options); }
XOption& BoardOptions::at(int token) {
  for (XOption& option : options)
    if (option.token == token) {
      option.found = 1;
      return option;
    }
  std::abort();
}

Board::Board(const BoardSetup& setup)
    : Machine(setup),
      host({.sections = 1}),
      screen((host.screens.push_back(std::make_unique<HostScreen>()), host.screen())) {
  gMolenEntityIndex = 0;
  host.entities.push_back({.pci = nullptr});
  *xf86EntityPrivateSlot(0, gMolenEntityIndex) = &entity;
  record.PciTag = chipTag;
  record.Chipset = setup.deviceId;
  record.BIOSAddr = 0xC0000;
  record.HasCRTC2 = true;
  record.MMIO = mapRegisters();
  entity.FbAddr = 0xE0000000;
  entity.pPrimaryScrn = &screen;
  screen.driverRecord = &record;
  screen.options = options.table();
}

Board::~Board() {
  gCRTC1 = gCRTC2 = {};
  std::free(record.dolm.asic.image);
  std::free(record.dolm.pool);
  std::free(record.VBIOS);
  screen.driverRecord = nullptr;
  host.entities.clear();
}
