// Pbuffers of every kind, and the vendor's calls for those that are also textures.
#pragma once

#include <utility>

#include "client/on_machine/program.h"

enum : int {
  textureFormat = 0x9802,
  textureTarget,
  mipmapped,
  rgb,
  rgba,
  noTexture,
  cubeMap,
  line,
  flat,
  levelDrawn,
  faceDrawn,
  firstFace,
  frontLeft = 0x9813,
  backLeft = 0x9815
};

template <class Function>
Function* procedure(const char* name) {
  return reinterpret_cast<Function*>(glXGetProcAddressARB(reinterpret_cast<const GLubyte*>(name)));
}
using TexImageFunction = Bool(Display*, GLXPbuffer, int);
using AttributesFunction = void(Display*, GLXPbuffer, const int*);

struct PbufferKind {
  int bits;
  bool floats;
  int shape;  // noTexture, cubeMap or flat
};

template <class Visit>
void eachPbufferKind(Visit visit) {
  for (const auto& [bits, floats] : {std::pair{8, false}, {16, false}, {16, true}, {32, true}})
    for (const int shape : {noTexture, cubeMap, flat}) visit(PbufferKind{bits, floats, shape});
}

// A pbuffer with all levels that its size allows, and a context for it. Both are null if no configuration fits.
struct KindPbuffer {
  KindPbuffer(Display* display, PbufferKind kind, int size, GLXContext share = nullptr) : display(display), kind(kind) {
    int count = 0;
    const int wanted[] = {GLX_DRAWABLE_TYPE,
                          GLX_PBUFFER_BIT,
                          GLX_RENDER_TYPE,
                          kind.floats ? GLX_RGBA_FLOAT_BIT_ARB : GLX_RGBA_BIT,
                          GLX_DEPTH_SIZE,
                          24,
                          GLX_ACCUM_RED_SIZE,
                          kind.bits == 8 ? 16 : 0,
                          None};
    GLXFBConfig* const configs = glXChooseFBConfig(display, 0, wanted, &count);
    GLXFBConfig config = nullptr;
    for (int i = 0; i < count && !config; ++i) {
      int red = 0, doubleBuffer = 0;
      glXGetFBConfigAttrib(display, configs[i], GLX_RED_SIZE, &red);
      glXGetFBConfigAttrib(display, configs[i], GLX_DOUBLEBUFFER, &doubleBuffer);
      doubled = doubleBuffer;
      if (red == kind.bits && (doubled || kind.bits > 8)) config = configs[i];
    }
    if (configs) XFree(configs);
    if (!config) return;
    const int attributes[] = {GLX_PBUFFER_WIDTH,
                              size,
                              GLX_PBUFFER_HEIGHT,
                              size,
                              kind.shape == noTexture ? 0 : int{textureFormat},
                              rgba,
                              textureTarget,
                              kind.shape,
                              mipmapped,
                              True,
                              None};
    pbuffer = glXCreatePbuffer(display, config, attributes);
    context = glXCreateNewContext(display, config, kind.floats ? GLX_RGBA_FLOAT_TYPE_ARB : GLX_RGBA_TYPE, share, True);
  }

  ~KindPbuffer() {
    if (context) glXDestroyContext(display, context);
    if (pbuffer) glXDestroyPbuffer(display, pbuffer);
  }
  KindPbuffer(const KindPbuffer&) = delete;
  KindPbuffer& operator=(const KindPbuffer&) = delete;

  // Selects the face and level that are drawn to. A plain pbuffer has only one.
  void choose(int face, int level) const {
    if (kind.shape == noTexture) return;
    const int attributes[] = {faceDrawn, firstFace + face, levelDrawn, level, None};
    procedure<AttributesFunction>("glXDrawableAttribZOX")(display, pbuffer, attributes + (kind.shape == flat ? 2 : 0));
  }

  Display* display;
  PbufferKind kind;
  GLXPbuffer pbuffer = 0;
  GLXContext context = nullptr;
  bool doubled = false;
};
