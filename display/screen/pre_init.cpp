// Pre-initialisation of a screen: reads its configuration and detects the hardware, but sets no mode.
#include <unistd.h>

#include <cstdlib>

#include "client/entry/submission/kernel_interface.h"
#include "display/display_registers.h"
#include "display/modes/gamma.h"
#include "display/pieces.h"
#include "display/screen/chosen.h"
#include "display/screen/life.h"

namespace {

constexpr char self[] = "MolenPreInit";

// Symbols that the server's loader must resolve, some of them only once their module is loaded.
using Symbols = const char* const[];
constexpr Symbols vgaSymbols = {"vgaHWGetHWRec", "vgaHWFreeHWRec", "vgaHWLock", "vgaHWUnlock",
                                "vgaHWSave",     "vgaHWRestore",   nullptr};
constexpr Symbols fbSymbols = {"fbScreenInit", nullptr};
constexpr Symbols accelSymbols = {
    "XAADestroyInfoRec", "XAACreateInfoRec",          "XAAInit",        "XAAStippleScanlineFuncLSBFirst",
    "XAAOverlayFBfuncs", "XAACachePlanarMonoStipple", "XAAScreenIndex", nullptr};
constexpr Symbols MolenDRMSymbols = {"tarnex_QueryVersion",
                                     "tarnex_AllocMemBuffer",
                                     "tarnex_FreeBuffer",
                                     "tarnex_GetLockID",
                                     "tarnex_LockHardware",
                                     "tarnex_UnlockHardware",
                                     "tarnex_AllocMutex",
                                     "tarnex_FreeMutex",
                                     "tarnex_GrabMutex",
                                     "tarnex_ReleaseMutex",
                                     "tarnex_ClientDma",
                                     "tarnex_EnableAuthentication",
                                     "tarnex_RegisterTexture",
                                     "tarnex_UnregisterTexture",
                                     "tarnex_LockPages",
                                     "tarnex_UnlockPages",
                                     "tarnex_FlushCache",
                                     "tarnex_ModuleParm",
                                     "tarnex_RmMap",
                                     "tarnex_FreeKernelInfo",
                                     "tarnex_GetKernelInfo",
                                     "tarnex_VerifyArea",
                                     "tarnex_GetAGPCapPtr",
                                     "tarnex_GetAGPStatus",
                                     "tarnex_GetAGPCommand",
                                     "tarnex_InitCP",
                                     "tarnex_InitUMM",
                                     "tarnex_InitDRM",
                                     "tarnex_TermDRM",
                                     "tarnex_PM4Alloc",
                                     "tarnex_DRMPoll",
                                     "tarnex_PM4WaitForIdle",
                                     "tarnex_SetBlockMode",
                                     "tarnex_SyncDacs",
                                     nullptr};
constexpr Symbols overlaySymbols = {"xf86Overlay8Plus32Init", nullptr};
constexpr Symbols cursorSymbols = {"xf86InitCursor", "xf86CreateCursorInfoRec", "xf86DestroyCursorInfoRec", nullptr};
constexpr Symbols drmSymbols = {
    "drmAddBufs", "drmAddMap",   "drmAvailable", "drmCtlAddCommand", "drmCtlInstHandler", "drmGetInterruptFromBusID",
    "drmMapBufs", "drmMarkBufs", "drmUnmapBufs", "drmFreeVersion",   "drmGetVersion",     nullptr};
constexpr Symbols driSymbols = {"DRIGetDrawableIndex",
                                "DRIFinishScreenInit",
                                "DRIDestroyInfoRec",
                                "DRICloseScreen",
                                "DRIScreenInit",
                                "DRICreateInfoRec",
                                "DRILock",
                                "DRIUnlock",
                                "DRIGetSAREAPrivate",
                                "DRIGetContext",
                                "DRIQueryVersion",
                                "GlxSetVisualConfigs",
                                nullptr};
constexpr Symbols fbdevSymbols = {"fbdevHWInit",        "fbdevHWUseBuildinMode", "fbdevHWGetDepth",
                                  "fbdevHWGetVidmem",   "fbdevHWLoadPalette",    "fbdevHWSwitchMode",
                                  "fbdevHWAdjustFrame", "fbdevHWEnterVT",        "fbdevHWLeaveVT",
                                  "fbdevHWValidMode",   "fbdevHWRestore",        "fbdevHWModeInit",
                                  "fbdevHWSave",        "fbdevHWUnmapMMIO",      "fbdevHWUnmapVidmem",
                                  "fbdevHWMapMMIO",     "fbdevHWMapVidmem",      nullptr};
constexpr Symbols vbeSymbols = {"VBEInit", "vbeDoEDID", nullptr};
constexpr Symbols ddcSymbols = {"xf86PrintEDID", "xf86DoEDID_DDC1", "xf86DoEDID_DDC2", nullptr};
constexpr Symbols i2cSymbols = {"xf86CreateI2CBusRec", "xf86I2CBusInit", nullptr};

void logEnd(XScreen* screen) { xf86DrvMsg(screen->index, X_INFO, "=== [%s] === end\n", self); }

int fail(XScreen* screen) {
  if (screenRecord(screen)->MMIO) MolenUnmapMMIO(screen);
  vgaHWFreeHWRec(screen);
  releaseScreenRecord(screen);
  xf86DrvMsg(screen->index, X_ERROR, "MolenPreInit failed\n");
  logEnd(screen);
  return 0;
}

// Registers the screen as the first or second one of its card. False: it cannot start.
bool registerOnCard(XScreen* screen) {
  if (!xf86IsEntityShared(screen->entity)) return true;
  MolenScreenPrivate* record = screenRecord(screen);
  MolenEntityPrivate* card = entityRecord(screen);
  if (!xf86IsPrimaryDone(screen->entity)) {
    xf86SetPrimaryDone(screen->entity, 1);
    card->pPrimaryScrn = screen;
    return true;
  }
  record->IsSecondary = 1;
  if (card->BypassSecondary) {
    xf86DrvMsg(screen->index, X_ERROR, "Quitting secondary screen -- no monitor specified.\n");
    return false;
  }
  // Much of what follows is copied from the first screen.
  if (!card->pPrimaryScrn || !card->pPrimaryScrn->driverRecord) {
    xf86DrvMsg(screen->index, X_ERROR, "Quitting secondary screen -- the primary screen has failed.\n");
    return false;
  }
  card->pSecondaryScrn = screen;
  return true;
}

bool MolenPreInitVisual(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  if (!xf86SetDepthBpp(screen, 8, 8)) return false;
  if (screen->depth != 24 && screen->depth != 32) {
    xf86DrvMsg(screen->index, X_ERROR, "Given depth (%d) is not supported by %s driver\n", screen->depth, "mirvo");
    return false;
  }
  xf86PrintDepthBpp(screen);
  record->fifo_slots = 0;
  record->pix24bpp = xf86PixmapBitsPerPixel(screen, screen->depth);
  MolenLayout& layout = record->CurrentLayout;
  layout.bitsPerPixel = screen->bitsPerPixel;
  layout.depth = screen->depth;
  layout.pixel_bytes = screen->bitsPerPixel / 8;
  layout.pixel_code = screen->bitsPerPixel == 16 ? screen->depth : screen->bitsPerPixel;
  if (record->pix24bpp == 24) {
    xf86DrvMsg(screen->index, X_ERROR, "Molen does NOT support 24bpp\n");
    return false;
  }
  xf86DrvMsg(screen->index, X_INFO, "Pixel depth = %d bits stored in %d byte%s (%d bpp pixmaps)\n", screen->depth,
             layout.pixel_bytes, layout.pixel_bytes < 2 ? "" : "s", record->pix24bpp);
  if (!xf86SetDefaultVisual(screen, -1)) return false;
  if (screen->depth > 8 && screen->defaultVisual != X_TRUE_COLOR) {
    xf86DrvMsg(screen->index, X_ERROR, "Default visual (%s) is not supported at depth %d\n",
               xf86VisualName(screen->defaultVisual), screen->depth);
    return false;
  }
  return true;
}

bool MolenPreInitWeight(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  record->dac6bits = 0;
  if (screen->depth > 8) {
    if (!xf86SetWeight(screen)) return false;
  } else if (record->IsSecondary) {
    XScreen* primary = entityRecord(screen)->pPrimaryScrn;
    screen->rgbBits = primary->rgbBits;
    record->dac6bits = screenRecord(primary)->dac6bits;
  } else {
    record->dac6bits = chooseFlag(screen, OPTION_DAC_6BIT).value;
    screen->rgbBits = record->dac6bits ? 6 : 8;
  }
  xf86DrvMsg(screen->index, X_INFO, "Using %d bits per RGB (%d bit DAC)\n", screen->rgbBits, record->dac6bits ? 6 : 8);
  return true;
}

void readGamma(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  if (record->IsSecondary) {
    const MolenScreenPrivate* primary = screenRecord(entityRecord(screen)->pPrimaryScrn);
    record->GammaI = primary->GammaI;
    record->GammaII = primary->GammaII;
    return;
  }
  const auto read = [&](MolenOption option, std::uint32_t& word, const char* name) {
    const Chosen<int> chosen = chooseNumber(screen, option);
    word = static_cast<std::uint32_t>(chosen.value);
    xf86DrvMsg(screen->index, chosen.source, "Gamma Correction for %s is 0x%08lx\n", name,
               static_cast<unsigned long>(word));
  };
  read(OPTION_GAMMA_I, record->GammaI, "I");
  read(OPTION_GAMMA_II, record->GammaII, "II");
}

void readTiling(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  const auto name = [&] { return record->tilingEnabled ? "ON" : "OFF"; };
  if (record->IsSecondary) {
    record->tilingEnabled = screenRecord(entityRecord(screen)->pPrimaryScrn)->tilingEnabled;
    xf86DrvMsg(screen->index, X_DEFAULT, "Buffer Tiling is %s (copy from primary)\n", name());
    return;
  }
  const Chosen<bool> chosen = chooseFlag(screen, OPTION_BUFFER_TILING);
  record->tilingEnabled = chosen.value;
  xf86DrvMsg(screen->index, chosen.source, "Buffer Tiling is %s\n", name());
}

// Returns null or an error message.
const char* useFrameBufferDevice(XScreen* screen) {
  if (!xf86LoadSubModule(screen, "fbdevhw")) return "LoadSubModule fbdevhw failed\n";
  xf86RequestSymbols(fbdevSymbols);
  if (!fbdevHWInit(screen, screenRecord(screen)->PciInfo, nullptr)) return "fbdevHWInit failed\n";
  screen->SwitchMode = fbdevHWSwitchMode;
  screen->AdjustFrame = fbdevHWAdjustFrame;
  screen->ValidMode = fbdevHWValidMode;
  screen->EnterVT = MolenEnterVTFBDev;
  screen->LeaveVT = MolenLeaveVTFBDev;
  return nullptr;
}

void runStartCode(XScreen* screen) {
  if (!xf86LoadSubModule(screen, "int10")) return;
  xf86DrvMsg(screen->index, X_INFO, "initializing int10\n");
  xf86RunInt10(screen->entity);
}

void openDdcBus(XScreen* screen) {
  constexpr int patience = 5;  // microseconds
  MolenScreenPrivate* record = screenRecord(screen);
  record->DDC1 = record->DDC2 = 0;
  if (xf86LoadSubModule(screen, "ddc")) xf86RequestSymbols(ddcSymbols);
  if (!xf86LoadSubModule(screen, "i2c")) return;
  xf86RequestSymbols(i2cSymbols);
  XI2CBus* bus = record->pI2CBus = xf86CreateI2CBusRec();
  if (!bus) return;
  bus->name = "DDC";
  bus->screen = screen->index;
  bus->PutBits = MolenI2CPutBits;
  bus->GetBits = MolenI2CGetBits;
  bus->acknowledgeTimeout = patience;
  record->DDC2 = xf86I2CBusInit(bus) != 0;
}

// Restores the desktop if the client that controls the panel has died.
int SorvanTALMACheckCallback(XScreen* screen, std::uint32_t milliseconds) {
  constexpr std::uint32_t period = 10000;
  MolenScreenPrivate* record = screenRecord(screen);
  if (!record->TalmaWatchClient || milliseconds - record->TalmaLastCheck <= period) return 1;
  record->TalmaLastCheck = milliseconds;
  if (tarnex_CheckMagic(record->drmFD, record->TalmaClientMagic)) vTALMARedoAll(screen);
  return 1;
}

void prepareTalma(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  const Chosen<bool> chosen = chooseFlag(screen, OPTION_ENABLE_TALMA);
  record->TalmaEnabled = chosen.value;
  xf86DrvMsg(screen->index, chosen.source, "TALMA %s\n", chosen.value ? "active" : "inactive");
  record->TimerCallback = SorvanTALMACheckCallback;
}

bool loadCursor(XScreen* screen) {
  if (screenRecord(screen)->IsSecondary || chooseFlag(screen, OPTION_SW_CURSOR).value) return true;
  return xf86LoadSubModule(screen, "ramdac") != nullptr;
}

// Pre-initialises the screen once its card is known. Returns null or an error message.
const char* preInitialiseScreen(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  record->PciInfo = record->pEnt->pci;
  record->PciTag = record->PciInfo->tag;
  xf86DrvMsg(screen->index, X_INFO, "PCI bus %d card %d func %d\n", record->PciInfo->bus, record->PciInfo->device,
             record->PciInfo->function);
  if (xf86RegisterResources(screen->entity)) return "RegisterResources failed\n";
  screen->memoryFlags = X_USES_FRAME_BUFFER | X_USES_COLORMAP;
  screen->monitor = screen->configuredMonitor;
  if (!MolenPreInitVisual(screen)) return "PreInitVisual failed\n";
  xf86ProcessOptions(screen, MolenOptions);
  if (!record->IsSecondary && !MolenPreInitQBS(screen)) return "MolenPreInitQBS failed\n";
  if (!MolenPreInitWeight(screen)) return "PreInitWeight failed\n";
  if (chooseFlag(screen, OPTION_USE_FBDEV).value) {
    record->FBDev = 1;
    xf86DrvMsg(screen->index, X_CONFIG, "Using framebuffer device\n");
  }
  readGamma(screen);
  readTiling(screen);
  if (record->FBDev) {
    if (const char* failure = useFrameBufferDevice(screen)) return failure;
  } else {
    runStartCode(screen);
  }
  if (!MolenPreInitConfig(screen)) return "PreInitConfig failed\n";
  openDdcBus(screen);
  if (!MolenGetBIOSParameters(screen)) return "GetBIOSParameter failed\n";
  if (!MolenPreInitOverlay(screen)) return "PreInitOverlay failed\n";
  if (!MolenGetPLLParameters(screen)) return "GetPLLParameters failed\n";
  if (!xf86SetGamma(screen, 0, 0, 0)) return "PreInitGamma failed\n";
  if (!MolenPreInitModes(screen)) return "PreInitModes failed\n";
  if (!loadCursor(screen)) return "PreInitCursor failed\n";
  if (!MolenPreInitAccel(screen)) return "PreInitAccel failed\n";
  prepareTalma(screen);
  if (!MolenPreInitFSAA(screen)) return "MolenPreInitFSAA failed\n";
  if (!MolenPreInitDRI(screen)) return "PreInitDRI failed\n";
  if (record->noAccel || record->noDRI) {
    record->videoKey = 0;
    screen->defaultVisual = X_TRUE_COLOR;
    screen->overlayFlags = 0;
    record->tilingEnabled = 0;
  }
  return nullptr;
}

}  // namespace

void releaseScreenRecord(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  if (!record) return;
  // A second screen has only a copy of the library's context.
  if (!record->IsSecondary) {
    xf86free(record->dolm.asic.image);
    xf86free(record->dolm.pool);
  }
  xf86free(record->VBIOS);
  xf86free(record->pI2CBus);
  xf86free(record->pEnt);
  xf86free(record);
  screen->driverRecord = nullptr;
}

extern "C" {

int MolenPreInit(XScreen* screen, int flags) {
  xf86DrvMsg(screen->index, X_INFO, "=== [%s] === begin, %s\n", self, "[s]");
  if (std::getenv("ZOX_DEBUG_SERVER")) sleep(10);  // time to attach a debugger
  if (screen->entityCount != 1) return 0;

  if (!screen->driverRecord) screen->driverRecord = xf86NeverFail(sizeof(MolenScreenPrivate));
  MolenScreenPrivate* record = screenRecord(screen);
  record->drmFD = -1;
  record->scrnIndex = screen->index;
  gulCPUSpeedMHz = TNXCalculateCPUSpeed();
  record->CPUSpeedMHz = gulCPUSpeedMHz;
  record->SwitchingMode = record->IsSecondary = record->Clone = 0;
  record->CloneModes = record->CurrentCloneMode = nullptr;

  xf86free(record->pEnt);  // from an earlier call
  record->pEnt = xf86GetEntityInfo(screen->entity);
  if (record->pEnt->busType != X_BUS_PCI) {
    xf86DrvMsg(screen->index, X_INFO, "Error (location type) [%s]\n", self);
    return fail(screen);
  }
  if (!registerOnCard(screen)) return fail(screen);
  for (const char* const* symbols : {vgaSymbols, fbSymbols, accelSymbols, MolenDRMSymbols, overlaySymbols,
                                     cursorSymbols, drmSymbols, driSymbols, fbdevSymbols, vbeSymbols})
    xf86ReferenceSymbols(symbols);

  if (flags & X_PROBE_DETECT) {
    if (xf86LoadSubModule(screen, "vbe")) screen->configuredMonitor->DDC = vbeDoEDID(VBEInit(screen->entity));
    logEnd(screen);
    return 1;
  }
  if (!xf86LoadSubModule(screen, "vgahw")) {
    releaseScreenRecord(screen);
    xf86DrvMsg(screen->index, X_INFO, "Error === [%s] === end\n", self);
    return 0;
  }
  xf86RequestSymbols(vgaSymbols);
  if (!vgaHWGetHWRec(screen)) {
    xf86DrvMsg(screen->index, X_INFO, "Error (vgaHWGetHWRec)[%s]\n", self);
    return fail(screen);
  }
  if (const char* failure = preInitialiseScreen(screen)) {
    xf86DrvMsg(screen->index, X_ERROR, "%s", failure);
    return fail(screen);
  }
  logEnd(screen);
  return 1;
}

// Pre-initialisation has already selected the modes.
int MolenValidMode(int, XMode*, int, int) { return X_MODE_VALID; }

// Nothing calls it.
int MolenMinBits(std::uint32_t value) {
  int bits = 1;
  while (value >>= 1) bits++;
  return bits;
}

// The output enable of a DDC line drives it low; otherwise the line is released.
void MolenI2CGetBits(XI2CBus* bus, int* clock, int* data) {
  XScreen* screen = xf86ScreenAt(bus->screen);
  const std::uint32_t lines = ScreenRegisters(screen).read(screenRecord(screen)->DDCReg);
  *clock = lines >> 9 & 1;
  *data = lines >> 8 & 1;
}
void MolenI2CPutBits(XI2CBus* bus, int clock, int data) {
  constexpr std::uint32_t dataLow = 1 << 16, clockLow = 1 << 17;
  XScreen* screen = xf86ScreenAt(bus->screen);
  ScreenRegisters(screen).change(screenRecord(screen)->DDCReg, ~(dataLow | clockLow),
                                 (clock ? 0 : clockLow) | (data ? 0 : dataLow));
}
}
