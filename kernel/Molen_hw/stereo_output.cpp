#include "abi/shared_registers.h"
#include "kernel/card.h"
#include "kernel/messages.h"

int _lumox_EnableStereo(KernelDevice* device, int on) {
  constexpr std::uint32_t stereoBits = 0x00120000;
  KE_ENTER();
  if (!(device->caps.dwCaps & hwCapsStereoOutput) || !device->registers) return 0;
  KE_DEBUG("%s\n", on ? "enable" : "disable");
  volatile std::uint32_t& control = device->registers[regDisplayLayout1 / 4];
  control = on ? control | stereoBits : control & ~stereoBits;
  return 1;
}
