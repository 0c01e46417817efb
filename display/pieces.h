// Routines that the driver's files call of one another, listed by file. Files that share more have headers of their
// own.
#pragma once

#include "display/screen/screen_record.h"

struct MolenCrtcState {
  int inUse;    // a mode has been computed for it
  int enabled;  // its display is on
  XMode* mode;
  MolenDisplayDescriptor* display;
};

struct PllParameters {
  std::uint16_t reference, divider;  // 10 kHz
  std::uint32_t minimum, maximum;    // of the PLL's output, 10 kHz
};

extern "C" {

// Molen_probe: entry points for the server's module loader.
extern XModuleData mirvoModuleData;
extern XDriver MIRVO;
void* MolenSetup(void* module, void* options, int* majorError, int* minorError);
void MolenIdentify(int flags);
int MolenProbe(XDriver* driver, int flags);
const XOption* MolenAvailableOptions(int chip, int bus);
extern const XChipset MolenChipsets[];
extern const XPciChipset MolenPciChipsets[];

// server_files, Molen_cpu, delay, agp_bridge.
extern std::uint32_t gulCPUSpeedMHz;
extern int gXServerMajor, gXServerMinor, gXServerPatch;
int checkXF86Version();
int getXF86ConfigFileName(char* path);  // room for 256 characters
int UpdateFile(const char* path, const char* key, const char* line);
std::uint32_t TNXCalculateCPUSpeed();
std::uint64_t TNXQueryTickCount();
void TNXMDelay(std::uint32_t microseconds);  // busy wait
std::uint8_t MolenGetAGPCapsLocation(XPciTag* bridge);
int MolenCalibrateAGPLevels(XScreen* screen);
int MolenAGPCalibrationCallback(XScreen* screen, std::uint32_t milliseconds);

// Pre-initialisation.
int MolenPreInit(XScreen* screen, int flags);
int MolenValidMode(int index, XMode* mode, int verbose, int flags);
int MolenMinBits(std::uint32_t value);
int MolenPreInitConfig(XScreen* screen);
int MolenPreInitModes(XScreen* screen);
int MolenPreInitAccel(XScreen* screen);
int MolenPreInitDRI(XScreen* screen);
int MolenPreInitOverlay(XScreen* screen);
int MolenPreInitQBS(XScreen* screen);
int MolenPreInitFSAA(XScreen* screen);
int MolenGetBIOSParameters(XScreen* screen);
int MolenGetPLLParameters(XScreen* screen);
void MolenGetTmdsPllParameters(XScreen* screen);
std::uint32_t asicHwRevID2chipRev(std::uint32_t deviceId, std::uint32_t extRev, std::uint32_t intRev);
void chipRev2string(std::uint32_t deviceId, std::uint32_t revCode, char* buffer);

// Displays and modes.
extern MolenCrtcState gCRTC1, gCRTC2;
inline int shownOn(const MolenCrtcState& controller) {  // DisplayKind
  return controller.display ? controller.display->MonitorType : int{DISPLAY_NONE};
}
void MolenQueryConnectedDisplays(XScreen* screen);
void IGPQueryConnectedDisplays(XScreen* screen, int ignoreEdid, int noTv, int overlayOnCrtc2,
                               const char* monitorLayout);
int MolenCrtIsPhysicallyConnected(XScreen* screen, int primaryDac);
int MolenIsTVConnected(XScreen* screen);
void MolenI2CGetBits(XI2CBus* bus, int* clock, int* data);
void MolenI2CPutBits(XI2CBus* bus, int clock, int data);

int MolenValidateTVModes(XScreen* screen);
int MolenValidateCloneTVModes(XScreen* screen);
int MolenValidateDDCModes(XScreen* screen, const char* const* modeNames, int forClone);
int MolenValidateCloneModes(XScreen* screen);
void MolenSetSyncRangeFromEdid(XScreen* screen, int horizontal);

// Mode set.
int MolenInit(XScreen* screen, XMode* mode, MolenModeRegs* regs);
int MolenInitCrtcRegisters(XScreen* screen, MolenModeRegs* regs, XMode* mode, MolenScreenPrivate* record);
int MolenInitCrtc2Registers(XScreen* screen, MolenModeRegs* regs, XMode* mode, MolenScreenPrivate* record);
void MolenInitFPRegisters(XScreen* screen, const MolenModeRegs* console, MolenModeRegs* regs, XMode* mode,
                          MolenScreenPrivate* record);
void MolenInitCenterMode(XScreen* screen, MolenModeRegs* regs, XMode* mode);
void MolenRestoreMode(XScreen* screen, MolenModeRegs* regs);
void MolenRestoreCrtcRegisters(XScreen* screen, const MolenModeRegs* regs);
void MolenRestoreCrtc2Registers(XScreen* screen, const MolenModeRegs* regs);
void MolenRestoreFPRegisters(XScreen* screen, const MolenModeRegs* regs);
void MolenRestorePLLRegisters(XScreen* screen, const MolenModeRegs* regs);
void MolenRestorePLL2Registers(XScreen* screen, const MolenModeRegs* regs);
void MolenEnableDisplay(XScreen* screen, MolenCrtcState* crtc, int on);

// While the screen runs.
int MolenModeInit(XScreen* screen, XMode* mode);
int MolenSwitchMode(int index, XMode* mode, int flags);
void MolenAdjustFrame(int index, int x, int y, int flags);
void MolenCloneAdjustFrame(int index, int x, int y, int flags);
int MolenEnterVT(int index, int flags);
void MolenLeaveVT(int index, int flags);
int MolenEnterVTFBDev(int index, int flags);
void MolenLeaveVTFBDev(int index, int flags);
int MolenSaveScreen(XServerScreen* screen, int mode);
void MolenBlank(XScreen* screen);
void MolenUnblank(XScreen* screen);
void MolenDisplayPowerManagementSet(XScreen* screen, int level, int flags);
void MolenSaveConsoleModeRegs(XScreen* screen);
void MolenRestoreConsoleModeRegs(XScreen* screen);
void MolenSaveTVRegisters(XScreen* screen, MolenModeRegs* regs);
void MolenLoadPalette(XScreen* screen, int count, int* indices, XColor* colours, XVisual* visual);
void MolenSavePalette(XScreen* screen, MolenModeRegs* regs);
void MolenRestorePalette(XScreen* screen, MolenModeRegs* regs);
std::uint32_t MolenINPLL(XScreen* screen, std::uint32_t index);
void MolenWaitForVerticalSync(XScreen* screen, int secondController);

// Screen initialisation and close.
int MolenScreenInit(int index, XServerScreen* screen, int argc, char** argv);
int MolenCloseScreen(int index, XServerScreen* screen);
void MolenFreeScreen(int index, int flags);
int MolenMapMMIO(XScreen* screen);
int MolenUnmapMMIO(XScreen* screen);
int MolenMapFB(XScreen* screen);
XPictureFormat* MolenPictureCreateDefaultFormats(XServerScreen* screen, int* count);
void MolenBlockHandler(int index, void* blockData, void* timeout, void* readMask);

// Molen_tvout: called at pre-initialisation, for each TV mode, and for each restore of a register record.
// MolenInitTVRegisters also sets the pixel PLL of the TV's controller.
int SORVANGetTVInfo(XScreen* screen);
void MolenInitTVRegisters(XScreen* screen, const MolenModeRegs* console, MolenModeRegs* regs, XMode* mode,
                          const PllParameters* pll, MolenScreenPrivate* record);
void MolenRestoreTVRegisters(XScreen* screen, const MolenModeRegs* regs);
void SaveTimingCode(XScreen* screen, MolenModeRegs* regs);
void RestoreTimingCode(XScreen* screen, const MolenModeRegs* regs);
int LoadTimingCode(XScreen* screen);
void Tavik_Multiplex(XScreen* screen, int toTv);

// Molen_cursor: called by screen initialisation, once off-screen memory is available.
int MolenCursorInit(XServerScreen* screen);

// Molen_command_processor: sets up the ring with the page of its control block, enables the command processor, and
// starts or stops it at each terminal switch.
int TNXInitCP(XScreen* screen, void* controlPage);
void TNXEnableCP(MolenScreenPrivate* record);
void TNXStartCP(MolenScreenPrivate* record, int start);

// Molen_accel.
void MolenEngineInit(XScreen* screen);
void MolenEngineReset(XScreen* screen);
void MolenEngineRestore(XScreen* screen);
void MolenEngineFlush(XScreen* screen);
void MolenWaitForFifoFunction(XScreen* screen, int slots);
void MolenWaitForIdle(XScreen* screen);
int MolenAccelInit(XServerScreen* screen);
void MolenCPAccelInitFuncs(struct XAccel* layer, int overlay);
void MolenSelectBuffer(XScreen* screen, const BufferDescriptor* buffer);
void WAIT_FOR_ASIC_IDLE(MolenScreenPrivate* record);

// Molen_tiling: called by screen initialisation, once the buffers are allocated.
int bMolenSetTilingMode(XScreen* screen);
void vMolenSetSurfaceInfo(XScreen* screen, const BufferDescriptor* buffer, std::uint64_t slot, std::uint32_t lower,
                          std::uint32_t upper);
void vCalcCRTCOffsetRegs(XScreen* screen, std::uint32_t base, std::uint32_t* offset, std::uint32_t* control,
                         int controller);

// Molen_error, try_except.
const char* GetErrorName(int code);
int tryexcept(const char* kind);  // 0: the CPU supports this kind of instruction

void MolenInitVideo(XServerScreen* screen);  // Molen_video
int MolenDGAInit(XServerScreen* screen);     // Molen_dga
std::uint32_t TNX_get_cpuflags();            // Molen_cpu

// Molen_dri: called by screen initialisation, before the mode is set and at the end.
int MolenDRIScreenInit(XServerScreen* screen);
int MolenDRIFinishScreenInit(XServerScreen* screen);
void MolenDRICloseScreen(XServerScreen* screen);
int TARNEX_DRIAddExtension(XServerScreen* screen);

// Molen_overlay.
int TARNEX_InitOverlay(XServerScreen* screen);
void TARNEX_FinishOverlayInit(XServerScreen* screen);
void TARNEX_EnableOverlay(XScreen* screen, int on);
int TARNEX_OverlayHandleColormaps(XServerScreen* screen, int entries, int bits, XLoadPalette* load, int flags);
void TARNEX_OverlayLoadPalette(XScreen* screen, int count, int* indices, XColor* colours);
void TARNEX_OverlayBlockHandler(int index, void* blockData, void* timeout, void* readMask);
void TARNEX_OverlayPaintWindow(XWindow* window, XRegion* region, int what);
void TARNEX_OverlayCopyWindow(XWindow* window, XPoint oldOrigin, XRegion* source);
void TARNEX_WindowExposures(XWindow* window, XRegion* region, XRegion* other);
// Region below the overlay planes in which a window and its children are visible. If `made` is set, the caller must
// free it.
XRegion* TARNEX_OverlayCollectUnderlayRegions(XWindow* window, int* made);
// Region of a window that clients may draw to, if it is not the window's own clip list.
int TARNEX_OverlayGetPrivateClips(XWindow* window, const XRegion** clips);
void TARNEX_ShowOverlay(XScreen* screen, int x, int y, int width, int height, std::uint32_t offset,
                        int pitch);  // pitch: in pixels
void TARNEX_HideOverlay(XScreen* screen);
void TARNEX_OverlayChangeCRTC(XWindow* window);
void TARNEX_MakeTrans(XServerScreen* screen, int count, const XBox* boxes);

// Molen_stereo.
void QBS_EnableStereo(XScreen* screen, int on);
void QBS_EnableOverlay(XScreen* screen, int on);
void QBS_FinishInit(XServerScreen* screen);
void QBS_MakeTrans(XServerScreen* screen, int count, const XBox* boxes);  // displays both eyes' buffers there

// Extensions for configuration tools.
int MIRVOAddExtension(XServerScreen* screen);
int ZOXTVoutAddExtension(XServerScreen* screen);
int ZOXTALMAAddExtension(XServerScreen* screen);
void TNXSetGammaData(XScreen* screen, int controller);
void vTALMARedoAll(XScreen* screen);
}
