// The device process: the card, its kernel module and all that the kernel keeps for the programs. Its standard input is
// the socket that programs connect to.
//   mirvo-device [--card ID] [--video MEBIBYTES] [--options TEXT]
#include <signal.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "platform/chip/chip.h"
#include "platform/kernel/bus.h"
#include "platform/kernel/card.h"
#include "platform/kernel/module.h"
#include "platform/machine/device_server.h"

using namespace machine;

static chip::Chip* theChip;

static std::span<std::byte> onBus(std::uint32_t address, std::size_t size) {
  return {reinterpret_cast<std::byte*>(busMemory(address)), size};
}

// The ring does not run yet.
static void usePageTable(std::uint32_t table, std::uint32_t first, std::uint32_t last) {
  theChip->memory.pages = {.on = true, .table = table, .first = first, .last = last, .spare = first};
}

int main(int count, char** arguments) {
  std::uint32_t cardId = 0x4E44, videoMebibytes = 128;
  std::string options;
  for (int i = 1; i + 1 < count; i += 2) {
    const std::string name = arguments[i];
    if (name == "--card") cardId = std::strtoul(arguments[i + 1], nullptr, 0);
    if (name == "--video") videoMebibytes = std::strtoul(arguments[i + 1], nullptr, 0);
    if (name == "--options") options = arguments[i + 1];
  }
  if (!createBus(videoMebibytes << 20)) {
    std::fputs("mirvo-device: no memory for the machine\n", stderr);
    return 1;
  }

  chip::Chip chip({.deviceId = static_cast<std::uint16_t>(cardId),
                   .registers = onBus(registersStart, registersSize),
                   .videoMemory = onBus(videoStart, videoSize()),
                   .videoAddress = videoStart});
  theChip = &chip;
  chip.reports.listener = [](const chip::Report& report) {
    std::fprintf(stderr, "chip: %s\n", describe(report).c_str());
  };
  chip.attachMemory(ramStart, onBus(ramStart, ramSize));
  chip.attachMemory(gartStart, onBus(gartStart, gartLimit));
  card = {static_cast<std::uint16_t>(cardId), chip.pciExpress,
          reinterpret_cast<std::uint32_t*>(busMemory(registersStart)), [] { theChip->doorbell(); }, usePageTable};

  if (const int result = loadModule(options)) {
    std::fprintf(stderr, "mirvo-device: the kernel module does not know card 0x%04X (%s)\n", cardId,
                 std::strerror(-result));
    return 1;
  }
  chip.start();
  signal(SIGTERM, [](int) { stopServing(); });
  signal(SIGINT, SIG_IGN);  // the terminal's; whoever started us ends us
  serveDevice(0);
  chip.stop();
  unloadModule();
  return 0;
}
