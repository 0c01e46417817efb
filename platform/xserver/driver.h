// The display driver, as the server's direct rendering works with it. Failures are thrown as std::runtime_error.
#pragma once
#include <cstdint>
#include <vector>

#include "abi/ddx_parameter_block.h"
#include "platform/xserver/surface.h"

namespace xserver {

struct DriverScreen {
  int fd = -1;  // the device, opened by the server
  int width = 0, height = 0;

  // From findCard: where the card has its video memory, and how the screen lies at its start.
  uint32_t memoryAddress = 0, memorySize = 0;
  uint32_t pitch = 0;  // bytes
  std::vector<uint32_t> sampleCounts;

  // From the server: the map of that memory.
  Word memoryHandle = 0;

  // From startCard.
  DDXParameterBlock parameters{};
  std::vector<Surface> hidden;  // buffers whose contents belong to windows, as the screen's do
};

void findCard(DriverScreen& screen);
void startCard(DriverScreen& screen);
void waitForEngine();
void stopCard(DriverScreen& screen);

}  // namespace xserver
