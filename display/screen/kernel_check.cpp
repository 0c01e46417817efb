// Checks that the kernel module is the one that belongs to this driver.
#include <xf86drm.h>

#include <cstring>

#include "client/entry/submission/kernel_interface.h"
#include "display/direct/Molen_dri.h"

namespace {

const char* orUnknown(const char* text) { return text ? text : "?"; }
const char* yesNo(Word flag) { return flag ? "yes" : "no"; }

}  // namespace

extern "C" int TNX_check_kernel_module(XScreen* screen) {
  constexpr int major = 8, minor = 13, oldestPatch = 4;
  constexpr Word ourPageSize = 0x1000;
  const int index = screen->index, device = screenRecord(screen)->drmFD;
  drmVersion* version = drmGetVersion(device);
  if (!version) {
    xf86DrvMsg(index, X_ERROR, "Failed to query kernel module version information.\n");
    return 0;
  }
  xf86DrvMsg(index, X_INFO, "Kernel Module Version Information:\n");
  xf86DrvMsg(index, X_INFO, "    Name: %s\n", orUnknown(version->name));
  xf86DrvMsg(index, X_INFO, "    Version: %d.%d.%d\n", version->version_major, version->version_minor,
             version->version_patchlevel);
  xf86DrvMsg(index, X_INFO, "    Date: %s\n", orUnknown(version->date));
  xf86DrvMsg(index, X_INFO, "    Desc: %s\n", orUnknown(version->desc));
  const bool fits = version->name && !std::strcmp(version->name, "mirvo") && version->version_major == major &&
                    version->version_minor == minor && version->version_patchlevel >= oldestPatch;
  drmFreeVersion(version);
  if (!fits) {
    xf86DrvMsg(index, X_WARNING, "Kernel Module version does *not* match driver.\n");
    return 0;
  }
  xf86DrvMsg(index, X_INFO, "Kernel Module version matches driver.\n");

  KernelInfo* info = nullptr;
  if (tarnex_GetKernelInfo(device, &info)) {
    xf86DrvMsg(index, X_ERROR, "Failed to query kernel module information.\n");
    return 0;
  }
  xf86DrvMsg(index, X_INFO, "Kernel Module Build Time Information:\n");
  if (info->release) xf86DrvMsg(index, X_INFO, "    Build-Kernel UTS_RELEASE:        %s\n", info->release);
  xf86DrvMsg(index, X_INFO, "    Build-Kernel MODVERSIONS:        %s\n", yesNo(info->moduleVersioning));
  xf86DrvMsg(index, X_INFO, "    Build-Kernel __SMP__:            %s\n", yesNo(info->smp));
  xf86DrvMsg(index, X_INFO, "    Build-Kernel PAGE_SIZE:          0x%lX\n", static_cast<unsigned long>(info->pageSize));
  const bool samePages = info->pageSize == ourPageSize;
  if (!samePages) xf86DrvMsg(index, X_WARNING, "Kernel Module page size does *not* match driver.\n");
  MolenEntityPrivate* card = entityRecord(screen);
  card->QS_ID = info->boardCode;
  tarnex_FreeKernelInfo(info);
  tarnex_ModuleParm(device, card->KernelModuleParm);
  return samePages;
}
