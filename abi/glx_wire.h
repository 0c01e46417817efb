// Requests of the GL library to the X server's GLX extension. Numbers and layouts are those of the public GLX protocol,
// as toolkits send some of these requests themselves. All other parts of GLX are in the GL library and the driver.
#pragma once
#include <cstdint>

#include "abi/dri_wire.h"

inline constexpr char glxExtensionName[] = "GLX";

enum GlxRequestCode : uint8_t {
  GlxQueryVersion = 7,            // GlxQueryVersionRequest -> GlxQueryVersionReply
  GlxGetVisualConfigs = 14,       // GlxScreenRequest -> GlxConfigsReply, per visual `count` words
  GlxQueryExtensionsString = 18,  // GlxScreenRequest -> GlxStringReply, string with its terminating zero
  GlxQueryServerString = 19,      // GlxStringRequest -> GlxStringReply, string with its terminating zero
  GlxClientInfo = 20,             // any length, no reply
  GlxGetFBConfigs = 21,           // GlxScreenRequest -> GlxConfigsReply, per configuration `count` pairs {name, value}
};

struct GlxQueryVersionRequest {
  WireRequest head;
  uint32_t major, minor;
};

struct GlxScreenRequest {
  WireRequest head;
  uint32_t screen;
};

struct GlxStringRequest {
  WireRequest head;
  uint32_t screen;
  uint32_t name;  // GLX_VENDOR 1, GLX_VERSION 2, GLX_EXTENSIONS 3
};

struct GlxQueryVersionReply {
  WireReply head;
  uint32_t major, minor;
  uint32_t zero[4];
};

struct GlxStringReply {
  WireReply head;
  uint32_t unused;
  uint32_t size;  // bytes, with the terminating zero
  uint32_t zero[4];
};

struct GlxConfigsReply {
  WireReply head;
  uint32_t configs;
  uint32_t count;
  uint32_t zero[4];
};

// One visual of GlxGetVisualConfigs: these words in this order, then pairs {GLX name, value} for the rest: rating
// (GLX_CONFIG_CAVEAT), transparent type, index and colours, and the samples. An FB configuration names the X visual
// that it belongs to in GLX_VISUAL_ID, and its own id, GLX_FBCONFIG_ID, is the same number.
struct GlxVisualWords {
  uint32_t visual;
  uint32_t visualClass;  // as X numbers them: 4 is TrueColor
  uint32_t rgba;
  uint32_t red, green, blue, alpha;
  uint32_t accumRed, accumGreen, accumBlue, accumAlpha;
  uint32_t doubleBuffer;
  uint32_t stereo;
  uint32_t bufferSize;
  uint32_t depth;
  uint32_t stencil;
  uint32_t auxBuffers;
  uint32_t level;
};

static_assert(sizeof(GlxQueryVersionReply) == 32 && sizeof(GlxStringReply) == 32 && sizeof(GlxConfigsReply) == 32);
static_assert(sizeof(GlxVisualWords) == 72);
