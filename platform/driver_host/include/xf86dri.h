// The server's direct-rendering module: opens the kernel's device for a screen, shares a page with the clients and
// passes the driver's data to them.
#pragma once

#include "xf86window.h"

struct XDriInfo {
  const char *drmDriverName, *clientDriverName;
  char busId[64];
  int driverVersion[3];
  unsigned long frameBufferAddress, frameBufferSize, frameBufferStride;
  unsigned long sareaSize;
  int maxDrawables, driverDrawables;
  int contextSize;
  int bufferRequests;  // 2: for all windows
  void* devicePrivate;
  int devicePrivateSize;
  int createDummyContext;
  int driverSwapMethod;  // 2: the kernel swaps

  int (*CreateContext)(XServerScreen* screen, XVisual* visual, std::uint32_t context, void* privates, int type);
  void (*DestroyContext)(XServerScreen* screen, std::uint32_t context, void* privates, int type);
  void (*InitBuffers)(XWindow* window, XRegion* region, std::uint32_t index);
  void (*MoveBuffers)(XWindow* window, XPoint oldOrigin, XRegion* source, std::uint32_t index);

  // DRIFinishScreenInit installs these in the screen; null: none.
  void (*WakeupHandler)(int index, void* data, unsigned long result, void* readMask);
  void (*BlockHandler)(int index, void* data, void* timeout, void* readMask);
  void (*CopyWindow)(XWindow* window, XPoint oldOrigin, XRegion* source);
  int (*ValidateTree)(XWindow* parent, XWindow* child, int kind);
  void (*PostValidateTree)(XWindow* parent, XWindow* child, int kind);
};

struct XDriDevice {
  unsigned long frameBufferHandle;  // the kernel's handle
};

extern "C" {
int DRIQueryVersion(int* major, int* minor, int* patch);
XDriInfo* DRICreateInfoRec();
void DRIDestroyInfoRec(XDriInfo* info);
int DRIScreenInit(XServerScreen* screen, XDriInfo* info, int* device);
int DRIFinishScreenInit(XServerScreen* screen);
void DRICloseScreen(XServerScreen* screen);
void* DRIGetSAREAPrivate(XServerScreen* screen);
std::uint32_t DRIGetContext(XServerScreen* screen);
int DRIGetDeviceInfo(XServerScreen* screen, XDriDevice* info);
int xf86CompositeIsEnabled();

// The server takes ownership of the array of pointers; the rest stays the driver's.
void GlxSetVisualConfigs(int count, struct GlxVisualConfig* configs, void** privates);
}
