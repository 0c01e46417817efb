// Records of the open displays: their screens with visuals, framebuffer configurations and driver.
#pragma once

#include <GL/glx.h>

#include <atomic>
#include <map>
#include <memory>
#include <vector>

#include "abi/gl_library_records.h"
#include "abi/pbuffer_hooks.h"
#include "platform/gl/server_call.h"

// What a GLXFBConfig points to.
struct __GLXFBConfigRec {
  const GlxVisualConfig* visual;
  int screen;
  bool window;  // false: only for pbuffers; no X visual has this id
};

// Routines that the driver exports besides its callbacks. They return 0 if they fail, or if the driver lacks them.
struct DriverExports {
  // The callback takes one drawable for drawing and reading.
  int (*bindDrawables)(_XDisplay*, int screen, unsigned long draw, unsigned long read, GlxContextRecord*);
  // Did the driver fail to bind the context because it was out of memory?
  int (*lackedMemory)(const GlxContextRecord*);
  int (*copyContext)(GlxContextRecord* source, GlxContextRecord* destination, unsigned long groups);
  // Calls `use` with the driver's record of the drawable, which no other thread can destroy meanwhile. 0: the driver
  // has none, as no context has been bound to the drawable yet.
  int (*useDrawable)(_XDisplay*, int screen, unsigned long drawable, void (*use)(_XDisplay*, DriDrawableRecord*));
};

struct ScreenRecord {
  DriScreenRecord driver;                          // all null without direct rendering
  const DriverExports* exports;                    // null: no driver has been loaded
  std::vector<GlxVisualConfig> visuals;            // never reallocated: the driver keeps pointers and sets flags in it
  std::vector<__GLXFBConfigRec> configs;           // never reallocated after the driver has started
  const PbufferHookTable* pbuffers;                // null: the driver has no pbuffers
  std::map<int, std::vector<char>> serverStrings;  // replies to glXQueryServerString, by name
  bool started;

  const __GLXFBConfigRec* find(unsigned long visualId) const;
};

// Exists until the display is closed and its last context destroyed, which another thread may still have current.
struct DisplayRecord : GlxDisplayRecord {
  std::atomic<_XDisplay*> display;  // null: closed
  ServerExtension direct, glx;
  std::vector<ScreenRecord> screenRecords;
  std::vector<GlxScreenConfigs> screenConfigs;

  ~DisplayRecord();  // destroys the driver's screens
};

// Null: no GLX function has been called with this display yet, or it has been closed.
std::shared_ptr<DisplayRecord> findKnownDisplay(_XDisplay*);

// Created on first use, removed when the display is closed. Null: the server has no GLX.
DisplayRecord* findDisplay(_XDisplay*);

// Is this one of our configurations? Programs can pass any pointer.
bool isConfig(const __GLXFBConfigRec*);

// Returns the screen, after trying to start its driver on first use. Null: no such screen.
ScreenRecord* startScreen(_XDisplay*, int screen);
