// Records that the GL library and the client driver share. The library allocates them and derives its own from them;
// the driver fills in the callbacks. The library stores the value that a callback returns in the private member before
// it makes any other call.
#pragma once

#include "abi/glx_visual_config.h"
#include "abi/word.h"

struct _XDisplay;

struct DriContextCallbacks;
struct DriDrawableRecord;
struct GlxContextRecord;

struct DriVisualInfo {
  unsigned long visualId;
  int screen;
};

struct DriScreenRecord {
  void (*destroyScreen)(_XDisplay*, int screen, void* driverScreen);
  void* (*createContext)(_XDisplay*, const DriVisualInfo*, void* sharedContext, DriContextCallbacks* out);
  void* (*createDrawable)(_XDisplay*, int screen, unsigned long drawable, unsigned long visualId,
                          DriDrawableRecord* out);
  DriDrawableRecord* (*getDrawable)(_XDisplay*, unsigned long drawable, void* driverScreen);
  void* driverScreen;
};

struct DriContextCallbacks {
  void (*destroyContext)(_XDisplay*, int screen, void* driverContext);
  int (*bindContext)(_XDisplay*, int screen, unsigned long drawable, GlxContextRecord*);
  int (*unbindContext)(_XDisplay*, int screen, unsigned long drawable, GlxContextRecord*, int willRebind);
};

struct DriDrawableRecord {
  void (*destroyDrawable)(_XDisplay*, void* driverDrawable);
  void (*swapBuffers)(_XDisplay*, void* driverDrawable);
  void* driverDrawable;
};

struct GlxContextRecord {
  void* driverContext;
  unsigned long visualId;
};

// The library's visuals of one screen. The driver marks the multisampled ones in place, and keeps pointers to them.
struct GlxScreenConfigs {
  GlxVisualConfig* configs;
  std::int32_t count;
};

struct GlxDisplayRecord {
  GlxScreenConfigs* screens;
};

extern "C" {
// Exported by the library.
GlxDisplayRecord* __glXInitialize(_XDisplay*);
DriScreenRecord* __glXFindDRIScreen(_XDisplay*, int screen);

// Exported by the driver. Null: no direct rendering on this screen.
void* __driCreateScreen(_XDisplay*, int screen, DriScreenRecord*, int configCount, GlxVisualConfig* configs);
void __driRegisterExtensions();
}
