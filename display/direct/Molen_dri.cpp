// The X server's side of direct rendering: setup before and after the screen is initialised, and shutdown.
#include "display/direct/Molen_dri.h"

#include <xf86drm.h>

#include <cstdio>

#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/kernel_interface.h"
#include "display/direct/dri_windows.h"
#include "display/display_registers.h"
#include "xf86dri.h"

namespace {

constexpr int ourVersion[3] = {8, 13, 4}, moduleVersion[3] = {4, 1, 0};
constexpr std::uint32_t sareaSize = sizeof(Sarea);

struct SetUp {
  XServerScreen* running;
  XScreen* screen;
  MolenScreenPrivate* record;
  MolenEntityPrivate* card;

  void say(XMessage kind, const char* text) const { xf86DrvMsg(screen->index, kind, "%s", text); }
  // Undoes all previous steps.
  int fail(const char* message = nullptr) const {
    if (message) say(X_ERROR, message);
    MolenDRICloseScreen(running);
    return 0;
  }
  int failLocked(const char* message) const {
    say(X_ERROR, message);
    DRILock(running, 0);
    MolenDRICloseScreen(running);
    return 0;
  }
};

bool checkServer(const SetUp& to) {
  const int index = to.screen->index;
  const int state = checkXF86Version();
  xf86DrvMsg(index, X_INFO, "driver needs XFree86 version: %i.%i.x\n", 4, 3);
  if (state < 0) {
    xf86DrvMsg(index, X_WARNING, "could not detect XFree86 version (query_status=%i)\n", state);
    return true;
  }
  xf86DrvMsg(index, X_INFO, "detected XFree86 version: %i.%i.%i\n", gXServerMajor, gXServerMinor, gXServerPatch);
  if (state == 0) return true;
  MolenDRICloseScreen(to.running);
  to.say(X_WARNING, "detected xserver is not compatible\n");
  to.say(X_WARNING, "MolenDRIScreenInit failed\n");
  return false;
}

bool checkModules(const SetUp& to) {
  const int index = to.screen->index;
  if (!xf86HasSymbol("GlxSetVisualConfigs") || !xf86HasSymbol("DRIScreenInit")) return false;
  if (!xf86HasSymbol("tarnex_InitDRM")) {
    xf86DrvMsg(index, X_ERROR, "MolenDRIScreenInit failed (lib%s.a was not loaded)\n", "mirvo");
    return false;
  }
  if (!xf86HasSymbol("DRIQueryVersion")) {
    to.say(X_ERROR, "MolenDRIScreenInit failed (libdri.a too old)\n");
    return false;
  }
  int found[3] = {};
  DRIQueryVersion(&found[0], &found[1], &found[2]);
  if (found[0] != moduleVersion[0] || found[1] < moduleVersion[1]) {
    xf86DrvMsg(index, X_ERROR,
               "MolenDRIScreenInit failed (DRI version = %d.%d.%d, expected %d.%d.%d). Disabling DRI.\n", found[0],
               found[1], found[2], moduleVersion[0], moduleVersion[1], moduleVersion[2]);
    return false;
  }
  tarnex_QueryVersion(&found[0], &found[1], &found[2]);
  if (found[0] != ourVersion[0] || found[1] != ourVersion[1] || found[2] < ourVersion[2]) {
    xf86DrvMsg(index, X_ERROR,
               "MolenDRIScreenInit failed (%s.a version = %d.%d.%d, expected %d.%d.%d). Disabling DRI.\n", "mirvodrm",
               found[0], found[1], found[2], ourVersion[0], ourVersion[1], ourVersion[2]);
    return false;
  }
  return true;
}

void describe(const SetUp& to, XDriInfo* info) {
  const XPciDevice* pci = to.record->PciInfo;
  info->drmDriverName = "mirvo";
  info->clientDriverName = to.record->ClientDriverName;
  std::snprintf(info->busId, sizeof info->busId, "PCI:%d:%d:%d", pci->bus, pci->device, pci->function);
  for (int i = 0; i < 3; i++) info->driverVersion[i] = ourVersion[i];
  info->frameBufferAddress = to.card->FbPhysAddr;
  info->frameBufferSize = to.card->FbSize;
  info->frameBufferStride = static_cast<unsigned long>(to.screen->bitsPerPixel / 8 * to.screen->displayWidth);
  info->sareaSize = sareaSize;
  info->maxDrawables = info->driverDrawables = sareaDrawables;
  info->contextSize = 4;
  info->bufferRequests = 2;
  info->devicePrivate = &to.record->ddxParameters;
  info->devicePrivateSize = sizeof(DDXParameterBlock);
  info->createDummyContext = 1;
  info->CreateContext = MolenCreateContext;
  info->DestroyContext = MolenDestroyContext;
  info->InitBuffers = MolenDRIInitBuffers;
  info->MoveBuffers = MolenDRIMoveBuffers;
}

bool openDevice(const SetUp& to) {
  MolenScreenPrivate* record = to.record;
  XDriInfo* info = record->pDRIInfo = DRICreateInfoRec();
  if (!info) return false;
  describe(to, info);
  to.say(X_INFO, "doing DRIScreenInit\n");
  // Device files of an earlier start may have other device numbers. libdrm creates the folder again.
  if (!record->IsSecondary) std::remove("/dev/dri");
  if (!DRIScreenInit(to.running, info, &record->drmFD)) {
    to.say(X_ERROR, "DRIScreenInit failed!\n");
    info->devicePrivate = nullptr;
    DRIDestroyInfoRec(info);
    record->pDRIInfo = nullptr;
    return false;
  }
  to.say(X_INFO, "DRIScreenInit done\n");
  record->pSAREAPriv = DRIGetSAREAPrivate(to.running);
  record->pSAREA = reinterpret_cast<Sarea*>(static_cast<std::uint8_t*>(record->pSAREAPriv) - offsetof(Sarea, driver));
  return true;
}

// Both screens of a card use the hardware lock of the first one.
void usePrimaryLock(const SetUp& to) {
  const std::uint32_t context = DRIGetContext(to.card->pPrimaryScrn->running);
  to.record->pSAREA->hardwareLock = context | hardwareLockHeld;
  to.record->pSAREA->driver.primaryContext = context;
}

const char* checkKernel(const SetUp& to) {
  if (!TNX_check_kernel_module(to.screen))
    return "incompatible kernel module detected - HW accelerated OpenGL will not work\n";
  drm_handle_t handle = 0;
  if (drmAddMap(to.record->drmFD, static_cast<drm_handle_t>(to.card->MMIOAddr), to.card->MMIOSize, DRM_REGISTERS,
                drmMapFlags(0), &handle) < 0)
    return "[drm] Failed to add MMIO register map!\n";
  to.card->registerHandle = handle;
  xf86DrvMsg(to.screen->index, X_INFO, "[drm] register handle = 0x%08lx\n", static_cast<unsigned long>(handle));
  return nullptr;
}

const char* queryCard(const SetUp& to) {
  MolenScreenPrivate* record = to.record;
  if (tarnex_QueryHwCaps(record->drmFD, &record->hwCaps))
    return "unable to query kernel module - HW accelerated OpenGL will not work\n";
  const bool hasStereo = record->hwCaps.dwCaps & hwCapsStereoOutput;
  if (record->QBS && !hasStereo)
    to.say(X_WARNING, "Stereo is off: the kernel module does not offer it, which its option caps=32 changes\n");
  if (!hasStereo || to.screen->overlayFlags) {
    record->QBS = 0;
    record->ddxParameters.flags &= ~static_cast<Word>(ddxStereo);
  }
  if (tarnex_GetLockID(record->drmFD, &record->lockID)) return "cannot get individual lock id\n";
  record->ddxParameters.QS_ID = to.card->QS_ID;
  return nullptr;
}

void copyAgp(const SetUp& to) {
  MolenScreenPrivate* record = to.record;
  record->agpSize = to.card->agpSize;
  record->agpBase = to.card->agpBase;
  record->agpCapability = to.card->agpCapability;
  record->agpStatus = to.card->agpStatus;
  record->agpCommand = to.card->agpCommand;
}

void completeBlock(const SetUp& to) {
  DDXParameterBlock& block = to.record->ddxParameters;
  const XScreen* screen = to.screen;
  block.deviceID = static_cast<std::uint32_t>(to.record->Chipset);
  block.width = static_cast<std::uint32_t>(screen->virtualX);
  block.height = static_cast<std::uint32_t>(screen->virtualY);
  block.depth = static_cast<std::uint32_t>(screen->depth);
  block.bpp = static_cast<std::uint32_t>(screen->bitsPerPixel);
  block.IsPCI = static_cast<std::uint32_t>(to.record->IsPCI);
  block.agpCommand = to.card->agpCommand;
  block.memoryClock = to.record->dolm.asic.memoryClock;
  block.engineClock = to.record->dolm.asic.engineClock;
  block.memoryBusWidth = to.record->dolm.asic.busWidth;
  block.fbAddr = static_cast<std::uint32_t>(to.card->FbAddr);
  block.fbSize = to.card->FbSize;
  block.agpBase = to.card->agpBase;
  block.ChipExtRevID = to.record->ChipExtRevID;
  block.ChipIntRevID = to.record->ChipIntRevID;
  block.ChipRev = to.record->ChipRev;
}

SetUp setUpOf(XServerScreen* running) {
  XScreen* screen = running->driver;
  return {running, screen, screenRecord(screen), entityRecord(screen)};
}

}  // namespace

extern "C" {

int MolenDRIScreenInit(XServerScreen* running) {
  const SetUp to = setUpOf(running);
  MolenScreenPrivate* record = to.record;
  MolenEntityPrivate* card = to.card;
  const bool primary = !record->IsSecondary;
  if (xf86CompositeIsEnabled()) {
    to.say(X_INFO, "Composite extension enabled, disabling direct rendering\n");
    return 0;
  }
  if (!checkServer(to) || (primary && !checkModules(to)) || !TARNEX_DRIAddExtension(running)) return 0;
  const int pixelCode = record->CurrentLayout.pixel_code;
  if (pixelCode == 8 || pixelCode == 15 || pixelCode == 24 || !openDevice(to)) return 0;
  if (!primary)
    usePrimaryLock(to);
  else if (const char* failure = checkKernel(to))
    return to.fail(failure);
  if (const char* failure = queryCard(to)) return to.fail(failure);
  if (record->IsPCI) return to.failLocked("PCI cards not yet supported\n");

  XDriDevice device{};
  DRIGetDeviceInfo(running, &device);
  if (primary && !startMemoryManager(to.screen, device.frameBufferHandle))
    return to.fail("Failed to initialize UMM driver.\n");
  if (record->IsPCIE) {
    const BusResult result = startPciExpress(to.screen);
    if (result == BusResult::failedAndClose) return to.fail();
    if (result == BusResult::failed) return 0;
  } else {
    if (primary && !MolenAGPInit(to.screen)) return to.failLocked("cannot init AGP\n");
    copyAgp(to);
  }
  if (primary && !MolenAllocateDRMBuffers(to.screen)) return to.fail();

  DDXParameterBlock& block = record->ddxParameters;
  block.textureAreaSize = card->textureAreaSize;
  block.textureAreaHandle = card->textureAreaHandle;
  block.registerSize = card->MMIOSize;
  block.registerHandle = card->registerHandle;
  if (!InitDRMConnection(to.screen)) return to.fail();
  if (const char* failure = allocateScreenBuffers(to.screen)) return to.fail(failure);
  allocateMultisampleBuffers(to.screen);
  if (!MolenInitVisualConfigs(running)) {
    to.fail();
    to.say(X_WARNING, "init failed (visual config) - HW accelerated OpenGL will not work\n");
    to.say(X_WARNING, "=== DRIScreenInit failed ===\n");
    return 0;
  }
  tarnex_SetBlockMode(record->drmFD, block.BlockSignalsOnLock);
  if (primary) TNXEnableCP(record);
  return 1;
}

int MolenDRIFinishScreenInit(XServerScreen* running) {
  constexpr int kernelSwaps = 2;
  const SetUp to = setUpOf(running);
  MolenScreenPrivate* record = to.record;
  const bool primary = !record->IsSecondary;
  XServerScreen* first = to.card->pPrimaryScrn->running;
  completeBlock(to);
  wrapWindowProcedures(running);
  if (!primary) DRIUnlock(first);
  XDriInfo* info = record->pDRIInfo;
  info->driverSwapMethod = kernelSwaps;
  if (!DRIFinishScreenInit(running)) {
    info->WakeupHandler = nullptr;
    info->BlockHandler = nullptr;
    to.say(X_ERROR, "DRIFinishScreenInit failed!\n");
    return 0;
  }
  if (!primary) {
    DRIUnlock(running);
    DRILock(first, 0);
  }
  if (record->accelOn && primary) {
    if (record->IsPCIE) MolenEnableZoxGart(running);
    TNXStartCP(record, 1);
  }
  WAIT_FOR_ASIC_IDLE(record);
  return 1;
}

void MolenDRICloseScreen(XServerScreen* running) {
  const SetUp to = setUpOf(running);
  MolenScreenPrivate* record = to.record;
  MolenEntityPrivate* card = to.card;
  const bool primary = !record->IsSecondary;
  const int device = record->drmFD;
  releaseScreenBuffers(to.screen);
  if (record->drmConnection) {
    if (primary && record->drmConnection->state->flags & ringRunning) TNXStartCP(record, 0);
    tarnex_TermDRM(record->drmConnection);
  }
  record->drmConnection = nullptr;
  if (primary)
    for (Word* handle : {&card->bufferAreaHandle, &card->ringHandle, &card->ringControlHandle}) {
      if (*handle) tarnex_FreeBuffer(device, *handle);
      *handle = 0;
    }
  if (device >= 0) {
    tarnex_FreePCIe(device, &card->pcieRecord);
    XServerScreen* first = card->pPrimaryScrn->running;
    if (!primary && first) {
      DRIUnlock(first);
      DRILock(running, 0);
    }
    DRICloseScreen(running);
    if (!primary && first) DRILock(first, 0);
  }
  record->drmFD = -1;
  if (record->pDRIInfo) DRIDestroyInfoRec(record->pDRIInfo);
  xf86free(record->pVisualConfigs);
  xf86free(record->pVisualConfigsPriv);
  record->pDRIInfo = nullptr;
  record->pVisualConfigs = nullptr;
  record->pVisualConfigsPriv = nullptr;
  record->directRenderingEnabled = 0;
}
}
