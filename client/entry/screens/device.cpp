#include "client/context/entry/device.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "client/context/chip/chip_drawable.h"
#include "client/context/chip/device_ids.h"
#include "client/context/entry/cmm_surface.h"
#include "client/context/entry/drawable.h"
#include "client/context/texture/texel_format.h"
#include "client/entry/memory/managed_surface.h"
#include "client/entry/screens/option_rows.h"
#include "client/entry/screens/screen.h"
#include "client/entry/submission/kernel_interface.h"

static DeviceRecord device = {.lookupTextureFormat = __glLookupTextureFormat,
                              .initSurfaceManager = tnxX11InitSurfaceManager,
                              .createContext = __glZOXCreateContext,
                              .pipeCount = __glZOXGetPipeCount,
                              .bankChannelSettings = __glZOXGetBankChannelSettings,
                              .lockCapable = 1};

static std::uint32_t tuned(OptionName name, int minimum, int maximum) {
  return static_cast<std::uint32_t>(std::clamp(readOption(name), minimum, maximum));
}

extern "C" {

DeviceRecord* const __glDevice = &device;

int tnxX11GetAsicInfo(DRIUtilScreen* screen, AsicInfo* info) {
  *info = {};
  HwCapsRecord caps;
  if (tarnex_QueryHwCaps(screen->fd, &caps)) return 0;
  const DDXParameterBlock& ddx = *screen->ddx;
  info->frameBufferAddress = ddx.fbAddr;
  info->agpBase = ddx.agpBase;
  info->pciDeviceId = caps.deviceId;
  info->revision = static_cast<std::uint32_t>(ddx.ChipRev);
  if (info->revision == 255 && std::getenv("LIBGL_DEBUG"))
    std::fputs("mirvo: could not finally resolve chipset revision, using fallback value.\n", stderr);
  info->memorySize = ddx.fbSize;
  info->memoryClock = ddx.memoryClock;
  info->engineClock = ddx.engineClock;
  info->memoryBusWidth = ddx.memoryBusWidth;
  __glZOXGetSpecificAsicSupport(info->pciDeviceId, info->revision, info->support);
  info->chipClass = DetermineAsicClass(info->pciDeviceId);
  info->capability48 = caps.dwCaps & 1;
  info->capability50 = caps.dwCaps >> 2 & 1;
  info->capability55 = caps.dwCaps >> 1 & 1;
  info->capability57 = caps.dwCaps >> 3 & 1;
  info->stereoOutput = caps.dwCaps >> 5 & 1;
  info->workstation = caps.dwCaps >> 4 & 1;
  info->mobile = info->support[SUPPORT_MOBILE];
  return 1;
}

int tnxX11InitGlobals(ScreenPrivate* screen) {
  BufferMemInfo memory;
  if (tarnex_GetMemInfo(screen->util->fd, &memory)) return 0;
  const DDXParameterBlock& ddx = *screen->ddx;
  device.memorySize = ddx.fbSize;
  device.hiddenMemory = static_cast<std::uint32_t>(memory.totalSize_invisibleFB);
  device.apertureSize = static_cast<std::uint32_t>(memory.totalPages_AGP * 4096);  // the kernel counts pages
  device.asic = screen->asic;
  __glZOXUpdatePanelDefaults(&device.asic, device.pipeCount(device.asic.chipClass));

  std::uint32_t options = static_cast<std::uint32_t>(ddx.Capabilities) | DEVICE_NO_RECORDING;
  if (!screen->asic.workstation) options |= DEVICE_SYSTEM_ACCUM | DEVICE_NO_HIZ | DEVICE_NO_COLOR_MASK;
  if (options & DEVICE_RECORDING) options &= ~DEVICE_NO_RECORDING;
  device.options = options;
  if (ddx.flags & ddxNoMultisampleGamma) device.options2 |= DEVICE_VERTEX_PROGRAM_RESOLVES;
  device.bufferDwords = tuned("TimmoBuffers", 0x4000, 0x1000000);
  device.timmoLimitDwords = tuned("TimmoLimit", 0, 0x3FFFFFFF);
  if (!tuned("TimmoReferences", 0, 1)) device.options2 |= DEVICE_NO_REFERENCES;
  device.timmoGroupDwords = tuned("TimmoSize", 0x40, 0x1000000);

  if (!(options & DEVICE_NO_STAGING)) {
    BufferAddress address{};
    screen->staging.size = ddx.frontBuffer.pitch * 256;
    screen->staging.handle = tnxX11AllocMappedBuffer(screen->connection, screen->staging.size, kernelGart, &address);
    screen->staging.cpuAddress = address.cpu;
    screen->staging.chipAddress = address.chip;
  }
  screen->stereo = screen->asic.workstation && screen->asic.stereoOutput && ddx.flags & ddxStereo;
  return 1;
}

void tnxX11FreeGlobals(ScreenPrivate* screen) {
  if (device.options & DEVICE_NO_STAGING || !screen->staging.handle) return;
  BufferAddress address{screen->staging.cpuAddress, screen->staging.chipAddress};
  tnxX11FreeBuffer(screen->connection, &screen->staging.handle, screen->staging.size, &address);
}

}  // extern "C"
