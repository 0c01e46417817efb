// The layer between the GL library and the driver: its records of screens, drawables and contexts, and the driver
// routines that it calls.
#pragma once

#include <atomic>

#include "abi/ddx_parameter_block.h"
#include "abi/dri_protocol.h"
#include "abi/gl_library_records.h"
#include "abi/pbuffer_hooks.h"
#include "abi/sarea.h"
#include "client/context/entry/drawable_info.h"
#include "client/context/entry/gl_modes.h"
#include "client/core/forward.h"
#include "client/entry/submission/pace.h"

struct DRIUtilContext;
struct DRIUtilDrawable;
struct DRIUtilScreen;

struct DriverRoutines {
  int (*initDriver)(DRIUtilScreen* screen);
  void (*destroyScreen)(DRIUtilScreen* screen);
  int (*createContext)(_XDisplay* display, const DRIModes* modes, DRIUtilContext* context, DRIContextNode* shared);
  void (*destroyContext)(DRIUtilContext* context);
  int (*createBuffer)(_XDisplay* display, DRIUtilScreen* screen, DRIUtilDrawable* drawable, const DRIModes* modes,
                      std::uint8_t flag);
  void (*destroyBuffer)(DRIUtilDrawable* drawable);
  void (*swapBuffers)(_XDisplay* display, void* drawable);  // a DRIUtilDrawable; the GL library calls it too
  int (*makeCurrent)(DRIUtilContext* context, DRIUtilDrawable* draw, DRIUtilDrawable* read);
  int (*unbindContext)(DRIUtilContext* context);
  int (*openFullScreen)(DRIUtilContext* context);
  int (*closeFullScreen)(DRIUtilContext* context);
};

struct DRIUtilContext {
  unsigned long contextId;
  std::uint32_t hardwareContext;  // id with which the context takes the hardware lock
  DRIContextNode* node;
  _XDisplay* display;
  DRIUtilDrawable* drawable;  // bound for drawing
  DRIUtilScreen* screen;
};

struct DRIUtilDrawable : DrawableInfo {
  std::uint32_t hardwareDrawable;
  DrawablePrivate* driver;
  unsigned long drawable;
  Pace swaps;
  std::int32_t bindCount;
  std::int32_t uses;                    // DrawableUse objects
  const volatile std::uint32_t* stamp;  // in the shared page; &lastStamp: the server has no information
  struct {
    std::int32_t x, y;
    std::int32_t clipCount;
    ClipRect* clips;
  } back;
  DRIUtilContext* context;  // the last one bound to it
  DRIUtilScreen* screen;
  bool destroyed;  // by the program, but it is still in use
};

// The GL library finds the pbuffer hooks through the head.
struct DRIUtilScreen : DriScreenHead {
  std::atomic<_XDisplay*> display;  // null: closed, but other threads still have its contexts
  std::int32_t number;
  DriverRoutines routines;
  std::int32_t ddxMajor, ddxMinor, ddxPatch;
  std::int32_t drmMajor, drmMinor, drmPatch;  // -1: not known
  std::uint32_t drawableLockId;               // what this client writes into Sarea::drawableLock
  std::int32_t fd;
  volatile Sarea* sarea;
  void* frameBuffer;
  std::int32_t frameBufferSize, frameBufferOrigin, frameBufferStride;
  std::int32_t width, height;
  std::int32_t bitsPerPixel;
  DDXParameterBlock* ddx;
  std::int32_t ddxSize;
  DRIUtilContext placeholder;  // context of new drawables; its screen is null until it is created
  void* drawables;             // libdrm hash: X id to DriDrawableRecord
  std::int32_t destroyedDrawables;
  std::size_t drawablesAtLastLook;  // their number when destroyed windows were last searched for
  DRIUtilDrawable* fullScreen;

  ScreenPrivate* driverPrivate() const;
  bool hasContexts() const;
};

extern "C" {
extern const DriverRoutines tnxX11DriverRoutines;

DRIUtilScreen* __driUtilCreateScreen(_XDisplay* display, int screen, DriScreenRecord* record, int configCount,
                                     GlxVisualConfig* configs, const DriverRoutines* routines);
void* __driUtilCreateContext(_XDisplay* display, const DriVisualInfo* visual, void* shared,
                             DriContextCallbacks* callbacks);
const GlxVisualConfig* __driUtilFindConfig(_XDisplay* display, int screen, unsigned long visualId);
void __driUtilConfigToModes(DRIModes* modes, const GlxVisualConfig* config);
DRIUtilDrawable* __driUtilNewDrawable(_XDisplay* display, int screen, unsigned long drawable, std::uint8_t flag,
                                      unsigned long visualId, DriDrawableRecord* record);
int __driUtilBindDrawables(_XDisplay* display, int screen, unsigned long draw, unsigned long read,
                           GlxContextRecord* context);
// After a failed bind: was there too little memory for the drawable's buffers?
int __driUtilLackedMemory(const GlxContextRecord* context);
// `groups`: those of glPushAttrib. The caller holds neither context's lock.
int __driUtilCopyContext(GlxContextRecord* source, GlxContextRecord* destination, unsigned long groups);
// Calls `use` with the GL library's record of the drawable, which is not destroyed meanwhile. 0: there is none.
int __driUtilUseDrawable(_XDisplay* display, int screen, unsigned long drawable,
                         void (*use)(_XDisplay*, DriDrawableRecord*));
int __driUtilCollectDrawables(void* drawables);
void __driUtilUpdateDrawableInfo(_XDisplay* display, int screen, DRIUtilDrawable* drawable);
[[gnu::format(printf, 1, 2)]] void __driUtilMessage(const char* format, ...);
std::uint64_t __tnx_rdtsc();

// The routines of tnxX11DriverRoutines
int tnxX11InitDriver(DRIUtilScreen* screen);
void tnxX11DestroyScreen(DRIUtilScreen* screen);
int tnxX11CreateContext(_XDisplay* display, const DRIModes* modes, DRIUtilContext* context, DRIContextNode* shared);
void tnxX11DestroyContext(DRIUtilContext* context);
int tnxX11CreateBuffer(_XDisplay* display, DRIUtilScreen* screen, DRIUtilDrawable* drawable, const DRIModes* modes,
                       std::uint8_t flag);
void tnxX11DestroyBuffer(DRIUtilDrawable* drawable);
void tnxX11SwapBuffers(_XDisplay* display, void* drawable);
int tnxX11MakeCurrent(DRIUtilContext* context, DRIUtilDrawable* draw, DRIUtilDrawable* read);
int tnxX11UnbindContext(DRIUtilContext* context);
int tnxX11OpenFullScreen(DRIUtilContext* context);
int tnxX11CloseFullScreen(DRIUtilContext* context);
}
