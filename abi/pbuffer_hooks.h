// Callbacks for pbuffers and render-to-texture. The GL library finds them through the driver's screen record, and only
// uses them if the version is right.
#pragma once

#include "abi/glx_visual_config.h"
#include "abi/word.h"

constexpr Word pbufferHooksVersion = 0x43010004;

// `screen` is what __driCreateScreen returned, `context` what the create-context callback returned. The attribute lists
// are pairs that end with a name of 0.
struct PbufferHookTable {
  Word version;
  unsigned long (*createPbuffer)(void* screen, const GlxVisualConfig* config, const int* attributes);
  void (*destroyPbuffer)(void* screen, unsigned long drawable);
  int (*bindTexImage)(void* screen, unsigned long drawable, int buffer);
  int (*releaseTexImage)(void* screen, unsigned long drawable, int buffer);
  void (*pbufferAttrib)(void* screen, unsigned long drawable, const int* attributes);
  void (*queryPbuffer)(void* screen, unsigned long drawable, int attribute, unsigned int* value);
  unsigned long (*getReadDrawable)(void* context);
};

// The head of the driver's private record of a screen.
struct DriverScreenHead {
  PbufferHookTable hooks;
  Word reserved[2];
  std::int32_t configCount;  // visuals that only pbuffers have
  GlxVisualConfig* configs;
};

// The head of what __driCreateScreen returns.
struct DriScreenHead {
  DriverScreenHead* driver;
};
