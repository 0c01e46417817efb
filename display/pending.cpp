// Stand-ins for pieces that are not there yet. Each refuses, or leaves the chip alone; it goes when its routine comes.
#include "display/pieces.h"
#include "display/registers.h"
#include "xf86window.h"

extern "C" {
// Molen_tvout
int SORVANGetTVInfo(XScreen*) { return 0; }
void MolenInitTVRegisters(XScreen*, const MolenModeRegs*, MolenModeRegs*, XMode*, const PllParameters*,
                          MolenScreenPrivate*) {}
void MolenRestoreTVRegisters(XScreen*, const MolenModeRegs*) {}
void SaveTimingCode(XScreen*, MolenModeRegs*) {}
void RestoreTimingCode(XScreen*, const MolenModeRegs*) {}
int LoadTimingCode(XScreen*) { return 0; }
void Tavik_Multiplex(XScreen*, int) {}

// Molen_video, Molen_dga
void MolenInitVideo(XServerScreen*) {}
int MolenDGAInit(XServerScreen*) { return 0; }

// Molen_dri
int TARNEX_DRIAddExtension(XServerScreen*) { return 1; }

// Molen_overlay
int TARNEX_InitOverlay(XServerScreen*) { return 0; }
void TARNEX_FinishOverlayInit(XServerScreen*) {}
void TARNEX_EnableOverlay(XScreen*, int) {}
void TARNEX_OverlayLoadPalette(XScreen*, int, int*, XColor*) {}
void TARNEX_OverlayBlockHandler(int, void*, void*, void*) {}
void TARNEX_OverlayPaintWindow(XWindow*, XRegion*, int) {}
void TARNEX_OverlayCopyWindow(XWindow*, XPoint, XRegion*) {}
void TARNEX_WindowExposures(XWindow*, XRegion*, XRegion*) {}
XRegion* TARNEX_OverlayCollectUnderlayRegions(XWindow* window, int* made) {
  *made = 0;
  return &window->borderClip;
}

// Molen_qbs
void QBS_EnableStereo(XScreen*, int) {}
void QBS_EnableOverlay(XScreen*, int) {}
void QBS_FinishInit(XServerScreen*) {}
void QBS_MakeTrans(XServerScreen*, int, const XBox*) {}

// Molen_extensions, Sorvan_extension_tvout, Sorvan_extension_talma, Sorvan_talma
int MIRVOAddExtension(XServerScreen*) { return 0; }
int ZOXTVoutAddExtension(XServerScreen*) { return 0; }
int ZOXTALMAAddExtension(XServerScreen*) { return 0; }
void TNXSetGammaData(XScreen*, int) {}
void vTALMARedoAll(XScreen*) {}
}
