// A running screen and the server's layers on it: frame buffer, colours, power, off-screen memory, VGA state.
// A driver wraps a procedure by keeping the old one and putting its own into the slot.
#pragma once

#include "xf86.h"

struct XWindow;  // xf86window.h
struct XRegion;
struct XGC;         // xf86gc.h
struct XColormap;   // xf86colormap.h
struct XColorItem;  // xf86colormap.h
struct XPoint {
  std::int16_t x, y;
};
struct XBox {
  std::int16_t x1, y1, x2, y2;
};

struct XVisual {
  std::uint32_t id;
  int visualClass;  // XVisualClass
  int depth, bitsPerRgb, colormapEntries;
  std::uint32_t redMask, greenMask, blueMask;
  int redOffset, greenOffset, blueOffset;
};
struct XDepth {
  int depth, bitsPerPixel;
};

struct XServerScreen {
  int index;
  XScreen* driver;
  int width, height;
  std::uint32_t whitePixel, blackPixel;
  int visualCount;
  XVisual* visuals;
  int depthCount;
  XDepth* depths;  // supported for pixmaps

  int (*CloseScreen)(int index, XServerScreen* screen);
  int (*SaveScreen)(XServerScreen* screen, int mode);
  void (*BlockHandler)(int index, void* blockData, void* timeout, void* readMask);
  void (*WindowExposures)(XWindow* window, XRegion* region, XRegion* other);
  void (*PaintWindowBackground)(XWindow* window, XRegion* region, int what);
  void (*PaintWindowBorder)(XWindow* window, XRegion* region, int what);
  void (*CopyWindow)(XWindow* window, XPoint oldOrigin, XRegion* source);  // may translate `source`
  // Around each change of the windows' clips; may be null.
  int (*ValidateTree)(XWindow* parent, XWindow* child, int kind);
  void (*PostValidateTree)(XWindow* parent, XWindow* child, int kind);
  int (*CreateWindow)(XWindow* window);
  int (*DestroyWindow)(XWindow* window);
  void (*MarkWindow)(XWindow* window);
  int (*MarkOverlappedWindows)(XWindow* window, XWindow* first, XWindow** layer);
  void (*MarkUnrealizedWindow)(XWindow* child, XWindow* window, int fromConfigure);
  void (*HandleExposures)(XWindow* window);
  int (*RealizeWindow)(XWindow* window);
  int (*UnrealizeWindow)(XWindow* window);
  void (*ReparentWindow)(XWindow* window, XWindow* priorParent);
  void (*RestackWindow)(XWindow* window, XWindow* oldNextSibling);
  void (*MoveWindow)(XWindow* window, int x, int y, XWindow* nextSibling, int kind);
  void (*ResizeWindow)(XWindow* window, int x, int y, int width, int height, XWindow* sibling);
  void (*SetShape)(XWindow* window);
  void (*ChangeBorderWidth)(XWindow* window, int width);
  void (*ClipNotify)(XWindow* window, int dx, int dy);  // may be null
  int (*CreateGC)(XGC* gc);
  XWindow* root;
  struct XPixmap* pixmap;  // that all windows are drawn into

  int (*CreateColormap)(XColormap* map);
  void (*DestroyColormap)(XColormap* map);
  void (*InstallColormap)(XColormap* map);
  void (*StoreColors)(XColormap* map, int count, XColorItem* items);
  XColormap *defaultColormap, *installedColormap;
};

struct XColor {
  std::uint16_t red, green, blue;
};
using XLoadPalette = void(XScreen* screen, int count, int* indices, XColor* colours, XVisual* visual);
using XPowerSet = void(XScreen* screen, int level, int flags);

// One format of the Render extension.
struct XPictureFormat {
  std::uint32_t id, format;
  std::uint8_t type, depth;  // type 0: indexed, 1: direct
  struct Channel {
    std::uint16_t shift, mask;
  } red, green, blue, alpha;
  std::uint32_t visual;  // of indexed formats
};

// A part of video memory that the server's windows do not use.
struct XOffscreenArea {
  XServerScreen* screen;
  XBox box;
  int granularity;
};

enum XVgaParts : int { X_VGA_MODE = 1, X_VGA_FONTS = 2, X_VGA_COLORMAP = 4 };
enum XColormapFlags : int { X_PALETTED_TRUE_COLOR = 1, X_RELOAD_ON_MODE_SWITCH = 2 };

extern "C" {
// Visuals of the screen that is being initialised.
void xf86ClearVisualTypes();
int xf86SetVisualTypes(int depth, int visualMask, int rgbBits, int preferredClass);
int xf86DefaultVisualMask(int depth);
int xf86SetPixmapDepths();

int fbScreenInit(XServerScreen* screen, void* memory, int width, int height, int xDpi, int yDpi, int displayWidth,
                 int bitsPerPixel);
int fbPictureInit(XServerScreen* screen, XPictureFormat* formats, int count);  // takes ownership of `formats`
std::uint32_t xf86FreshId();
void xf86SetBlackWhitePixels(XServerScreen* screen);
int xf86CreateDefaultColormap(XServerScreen* screen);
int xf86HandleColormaps(XServerScreen* screen, int entries, int bits, XLoadPalette* load, int flags);
int xf86PowerInit(XServerScreen* screen, XPowerSet* set, int flags);
void xf86SetBackingStore(XServerScreen* screen);
void xf86SetSilkenMouse(XServerScreen* screen);
int xf86SoftwareCursorInit(XServerScreen* screen);
int xf86IsUnblank(int mode);  // also restarts the idle timer
int xf86ServerGeneration();

int xf86InitOffscreen(XServerScreen* screen, const XBox* all);
XOffscreenArea* xf86AllocateOffscreen(XServerScreen* screen, int width, int height, int granularity);
void xf86FreeOffscreen(XOffscreenArea* area);
int xf86LargestOffscreen(XServerScreen* screen, int* width, int* height);

// VGA functions of the card.
int vgaHWGetHWRec(XScreen* screen);
void vgaHWFreeHWRec(XScreen* screen);
void vgaHWUnlock(XScreen* screen);
void vgaHWLock(XScreen* screen);
void vgaHWSave(XScreen* screen, int parts);
void vgaHWRestore(XScreen* screen, int parts);

// The kernel's frame-buffer device.
int fbdevHWInit(XScreen* screen, XPciDevice* pci, const char* device);
void fbdevHWUseBuildinMode(XScreen* screen);
unsigned long fbdevHWGetVidmem(XScreen* screen);  // bytes
int fbdevHWModeInit(XScreen* screen, XMode* mode);
int fbdevHWSwitchMode(int index, XMode* mode, int flags);
void fbdevHWAdjustFrame(int index, int x, int y, int flags);
int fbdevHWEnterVT(int index, int flags);
void fbdevHWLeaveVT(int index, int flags);
int fbdevHWValidMode(int index, XMode* mode, int verbose, int flags);
void fbdevHWSave(XScreen* screen);
void fbdevHWRestore(XScreen* screen);
void fbdevHWLoadPalette(XScreen* screen, int count, int* indices, XColor* colours, XVisual* visual);
void* fbdevHWMapMMIO(XScreen* screen);
void fbdevHWUnmapMMIO(XScreen* screen);
void* fbdevHWMapVidmem(XScreen* screen);
void fbdevHWUnmapVidmem(XScreen* screen);
}

// The direct-rendering module's hardware lock, which keeps all clients off the card.
enum XDriLockFlags : int { X_DRI_LOCK_QUIESCENT = 0x02, X_DRI_LOCK_FLUSH_ALL = 0x08 };
extern "C" {
void DRILock(XServerScreen* screen, int flags);
void DRIUnlock(XServerScreen* screen);
}

// Records of the server's acceleration and cursor layers.
extern "C" {
void XAADestroyInfoRec(struct XAccel* record);
void xf86DestroyCursorInfoRec(struct XCursorLayer* record);
}
