// The direct-rendering module: a screen's device, the page that all its clients share, and the hardware lock.
#include <xf86drm.h>

#include "abi/ring.h"
#include "client/entry/submission/kernel_interface.h"
#include "platform/driver_host/driver_host.h"

namespace {

HostDirect& directOf(const XServerScreen* screen) {
  return DriverHost::now().screens.at(static_cast<std::size_t>(screen->index))->dri;
}

Word addMap(int device, unsigned long address, unsigned long size, drmMapType type, drmMapFlags flags) {
  drm_handle_t handle = 0;
  return drmAddMap(device, static_cast<drm_handle_t>(address), static_cast<drmSize>(size), type, flags, &handle)
             ? 0
             : handle;
}

bool shareSarea(HostDirect& dri, const XDriInfo& info) {
  drmAddress page = nullptr;
  dri.sareaHandle = addMap(dri.device, 0, info.sareaSize, DRM_SHM, DRM_CONTAINS_LOCK);
  if (!dri.sareaHandle ||
      drmMap(dri.device, static_cast<drm_handle_t>(dri.sareaHandle), static_cast<drmSize>(info.sareaSize), &page))
    return false;
  dri.sarea = static_cast<Sarea*>(page);
  *dri.sarea = {};
  return true;
}

}  // namespace

extern "C" {

int DRIQueryVersion(int* major, int* minor, int* patch) {
  *major = 4, *minor = 1, *patch = 0;
  return 1;
}
XDriInfo* DRICreateInfoRec() { return new XDriInfo{}; }
void DRIDestroyInfoRec(XDriInfo* info) { delete info; }

int DRIScreenInit(XServerScreen* screen, XDriInfo* info, int* device) {
  HostDirect& dri = directOf(screen);
  dri.device = drmOpen(info->drmDriverName, info->busId);
  if (dri.device < 0) return 0;
  const bool ready =
      !drmSetBusid(dri.device, info->busId) && shareSarea(dri, *info) && !drmCreateContext(dri.device, &dri.context) &&
      (dri.frameBuffer =
           addMap(dri.device, info->frameBufferAddress, info->frameBufferSize, DRM_FRAME_BUFFER, drmMapFlags(0)));
  if (!ready) {
    DRICloseScreen(screen);
    return 0;
  }
  dri.info = info;
  *device = dri.device;
  DRILock(screen, 0);  // until the server sleeps for the first time
  return 1;
}
int DRIFinishScreenInit(XServerScreen* screen) {
  const XDriInfo* info = directOf(screen).info;
  if (!info) return 0;
  if (info->CopyWindow) screen->CopyWindow = info->CopyWindow;
  if (info->ValidateTree) screen->ValidateTree = info->ValidateTree;
  if (info->PostValidateTree) screen->PostValidateTree = info->PostValidateTree;
  return 1;
}
void DRICloseScreen(XServerScreen* screen) {
  HostDirect& dri = directOf(screen);
  if (dri.locks) {
    dri.locks = 1;
    DRIUnlock(screen);
  }
  if (dri.sarea) drmUnmap(dri.sarea, sizeof(Sarea));
  if (dri.device >= 0) drmClose(dri.device);
  dri = {};
}
void* DRIGetSAREAPrivate(XServerScreen* screen) { return &directOf(screen).sarea->driver; }
std::uint32_t DRIGetContext(XServerScreen* screen) { return directOf(screen).context; }
int DRIGetDeviceInfo(XServerScreen* screen, XDriDevice* info) {
  info->frameBufferHandle = directOf(screen).frameBuffer;
  return 1;
}

// The lock word contains the context that held the lock last. If clients are waiting, the kernel passes the lock on.
void DRILock(XServerScreen* screen, int) {
  HostDirect& dri = directOf(screen);
  if (dri.locks++ || !dri.sarea) return;
  dri.chipMayBeBusy = true;  // clients may have used the chip in between
  if (!exchangeWord(&dri.sarea->hardwareLock, dri.context, dri.context | hardwareLockHeld))
    tarnex_LockHardware(dri.device, dri.context);
}
void DRIUnlock(XServerScreen* screen) {
  HostDirect& dri = directOf(screen);
  if (!dri.locks || --dri.locks || !dri.sarea) return;
  if (!exchangeWord(&dri.sarea->hardwareLock, dri.context | hardwareLockHeld, dri.context))
    tarnex_UnlockHardware(dri.device, dri.context);
}
int xf86CompositeIsEnabled() { return 0; }

void GlxSetVisualConfigs(int count, GlxVisualConfig* configs, void** privates) {
  DriverHost& host = DriverHost::now();
  host.visualConfigs.assign(configs, configs + count);
  xf86free(host.visualPrivates);
  host.visualPrivates = privates;
}
}
