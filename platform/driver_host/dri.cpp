// The direct-rendering module, as far as it goes without clients.
#include <xf86drm.h>

#include "abi/sarea.h"
#include "platform/driver_host/driver_host.h"

namespace {

HostScreen& hostOf(const XServerScreen* screen) {
  return *DriverHost::now().screens.at(static_cast<std::size_t>(screen->index));
}

}  // namespace

extern "C" {

int DRIQueryVersion(int* major, int* minor, int* patch) {
  *major = 4, *minor = 1, *patch = 0;
  return 1;
}
XDriInfo* DRICreateInfoRec() { return new XDriInfo{}; }
void DRIDestroyInfoRec(XDriInfo* info) { delete info; }

// Opens the DRM device and maps the frame buffer. The screen's state is changed only after both
// have succeeded.
int DRIScreenInit(XServerScreen* screen, XDriInfo* info, int* device) {
  auto& dri = hostOf(screen).dri;
  const int opened = drmOpen(info->drmDriverName, info->busId);
  drm_handle_t handle = 0;
  if (opened < 0 || drmAddMap(opened, static_cast<drm_handle_t>(info->frameBufferAddress),
                              static_cast<drmSize>(info->frameBufferSize), DRM_FRAME_BUFFER, drmMapFlags(0), &handle))
    return 0;
  // The area is kept as zeroed 32-bit words, so a size of 8192 bytes makes 2048 of them.
  dri.sarea.assign(info->sareaSize / 4, 0);
  dri.info = info;
  dri.frameBuffer = handle;
  dri.device = *device = opened;
  dri.locks = 1;  // until the screen stands
  return 1;
}
// Needs a successful DRIScreenInit, which stores `info`. Only the procedures that the driver
// supplied replace those of the screen.
int DRIFinishScreenInit(XServerScreen* screen) {
  const XDriInfo* info = hostOf(screen).dri.info;
  if (!info) return 0;
  if (info->CopyWindow) screen->CopyWindow = info->CopyWindow;
  if (info->ValidateTree) screen->ValidateTree = info->ValidateTree;
  if (info->PostValidateTree) screen->PostValidateTree = info->PostValidateTree;
  return 1;
}
void DRICloseScreen(XServerScreen* screen) {
  auto& dri = hostOf(screen).dri;
  if (dri.device >= 0) drmClose(dri.device);
  // Resets everything at once, so pointers into the shared area end here.
  dri = {};
}
void* DRIGetSAREAPrivate(XServerScreen* screen) {
  // Points into the vector of the shared area, at the driver's part, and is valid until that
  // vector is assigned again.
  return &reinterpret_cast<Sarea*>(hostOf(screen).dri.sarea.data())->driver;
}
// Counts from 1, so that the first screen does not get context 0.
std::uint32_t DRIGetContext(XServerScreen* screen) { return static_cast<std::uint32_t>(screen->index) + 1; }
int DRIGetDeviceInfo(XServerScreen* screen, XDriDevice* info) {
  info->frameBufferHandle = hostOf(screen).dri.frameBuffer;
  return 1;
}
// Only counts; nothing waits here. The count starts at 1, which one DRIUnlock has to balance.
void DRILock(XServerScreen* screen, int) { hostOf(screen).dri.locks++; }
void DRIUnlock(XServerScreen* screen) { hostOf(screen).dri.locks--; }
int xf86CompositeIsEnabled() { return 0; }

void GlxSetVisualConfigs(int count, GlxVisualConfig*, void** privates) {
  DriverHost& host = DriverHost::now();
  host.visualConfigs = count;
  // The host owns the array of privates and frees the previous one before it takes the next. Of
  // the configurations themselves only the number is kept.
  xf86free(host.visualPrivates);
  host.visualPrivates = privates;
}
}
