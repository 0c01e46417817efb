#include "kernel/card.h"
#include "kernel/messages.h"

int _lumox_EnableStereo(KernelDevice* device, int on) {
  constexpr std::uint32_t stereoControl = 0x228, stereoBits = 0x00120000;
  KE_ENTER();
  if (!(device->caps.dwCaps & hwCapsStereoOutput) || !device->registers) return 0;
  KE_DEBUG("%s\n", on ? "enable" : "disable");
  volatile std::uint32_t& control = device->registers[stereoControl / 4];
  control = on ? control | stereoBits : control & ~stereoBits;
  return 1;
}
