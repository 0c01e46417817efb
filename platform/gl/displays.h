// What this library keeps of each open display: its screens with their visuals, and the driver of each screen.
#pragma once

#include <GL/glx.h>

#include <map>
#include <vector>

#include "abi/gl_library.h"
#include "abi/pbuffer_hooks.h"
#include "platform/gl/server_call.h"

// What a GLXFBConfig points to.
struct __GLXFBConfigRec {
  const GlxVisualConfig* visual;
  int screen;
  bool window;  // false: for pbuffers alone, there is no X visual of that id
};

struct ScreenRecord {
  DriScreenRecord driver;                 // all null without direct rendering
  std::vector<GlxVisualConfig> visuals;   // never moves: the driver keeps pointers to it, and marks some in place
  std::vector<__GLXFBConfigRec> configs;  // never moves either once the driver has started
  const PbufferHookTable* pbuffers;       // null when the driver has none
  std::map<int, std::vector<char>> serverStrings;  // as the server answered them
  bool started;

  const __GLXFBConfigRec* find(unsigned long visualId) const;
};

struct DisplayRecord : GlxDisplayRecord {
  _XDisplay* display;
  ServerExtension direct, glx;
  std::vector<ScreenRecord> screenRecords;
  std::vector<GlxScreenConfigs> screenConfigs;
};

// Made on first use, gone when the display closes. Null when the server has no GLX.
DisplayRecord* findDisplay(_XDisplay*);

// Programs may hand in anything as a configuration.
bool isConfig(const __GLXFBConfigRec*);

// The screen with its driver running, or at least tried. Null when there is no such screen.
ScreenRecord* startScreen(_XDisplay*, int screen);
