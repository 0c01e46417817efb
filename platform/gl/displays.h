// Records of the open displays: their screens with visuals, framebuffer configurations and driver.
#pragma once

#include <GL/glx.h>

#include <map>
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

// Calls `use` with the driver's record of the drawable, which no other thread can destroy meanwhile. 0: the driver has
// none, as no context has been bound to the drawable yet.
using UseDrawable = int(_XDisplay*, int screen, unsigned long drawable, void (*use)(_XDisplay*, DriDrawableRecord*));

struct ScreenRecord {
  DriScreenRecord driver;                          // all null without direct rendering
  UseDrawable* useDrawable;                        // null: no direct rendering
  std::vector<GlxVisualConfig> visuals;            // never reallocated: the driver keeps pointers and sets flags in it
  std::vector<__GLXFBConfigRec> configs;           // never reallocated after the driver has started
  const PbufferHookTable* pbuffers;                // null: the driver has no pbuffers
  std::map<int, std::vector<char>> serverStrings;  // replies to glXQueryServerString, by name
  bool started;

  const __GLXFBConfigRec* find(unsigned long visualId) const;
};

struct DisplayRecord : GlxDisplayRecord {
  _XDisplay* display;
  ServerExtension direct, glx;
  std::vector<ScreenRecord> screenRecords;
  std::vector<GlxScreenConfigs> screenConfigs;
};

// Null: no GLX function has been called with this display yet, or it has been closed.
DisplayRecord* findKnownDisplay(_XDisplay*);

// Created on first use, removed when the display is closed. Null: the server has no GLX.
DisplayRecord* findDisplay(_XDisplay*);

// Is this one of our configurations? Programs can pass any pointer.
bool isConfig(const __GLXFBConfigRec*);

// Returns the screen, after trying to start its driver on first use. Null: no such screen.
ScreenRecord* startScreen(_XDisplay*, int screen);
