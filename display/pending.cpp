// Stand-ins for pieces that are not there yet. Each refuses, or leaves the chip alone; it goes when its routine comes.
#include "display/pieces.h"
#include "display/registers.h"
#include "xf86window.h"

extern "C" {
// Molen_overlay
int TARNEX_InitOverlay(XServerScreen*) { return 0; }
void TARNEX_FinishOverlayInit(XServerScreen*) {}
void TARNEX_OverlayPaintWindow(XWindow*, XRegion*, int) {}
void TARNEX_OverlayCopyWindow(XWindow*, XPoint, XRegion*) {}
void TARNEX_WindowExposures(XWindow*, XRegion*, XRegion*) {}
XRegion* TARNEX_OverlayCollectUnderlayRegions(XWindow* window, int* made) {
  *made = 0;
  return &window->borderClip;
}
int TARNEX_OverlayGetPrivateClips(XWindow*, const XRegion**) { return 0; }
}
