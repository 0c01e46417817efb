#include "platform/gl/visuals.h"

#include <GL/glx.h>
#include <GL/glxext.h>

#include <algorithm>
#include <array>
#include <map>

#include "abi/glx_wire.h"

namespace {

int samplesOf(const GlxVisualConfig& v) {
  return v.flags & glxVisualMultisampled ? int(v.flags >> glxVisualSamplesShift & 15) : 0;
}

// GLX does not report colour masks, so they are read from the X visual.
void readColourMasks(Display* display, int screen, GlxVisualConfig* config) {
  XVisualInfo wanted{};
  wanted.visualid = config->visualId;
  wanted.screen = screen;
  int found = 0;
  XVisualInfo* visual = XGetVisualInfo(display, VisualIDMask | VisualScreenMask, &wanted, &found);
  if (!visual) return;
  config->redMask = uint32_t(visual->red_mask);
  config->greenMask = uint32_t(visual->green_mask);
  config->blueMask = uint32_t(visual->blue_mask);
  XFree(visual);
}

void setVisualProperty(uint32_t name, int32_t value, GlxVisualConfig* config) {
  switch (name) {
    case GLX_CONFIG_CAVEAT:
      config->visualRating = value;
      break;
    case GLX_TRANSPARENT_TYPE:
      config->transparentPixel = value;
      break;
    case GLX_TRANSPARENT_INDEX_VALUE:
      config->transparentIndex = value;
      break;
    case GLX_TRANSPARENT_RED_VALUE:
      config->transparentRed = value;
      break;
    case GLX_TRANSPARENT_GREEN_VALUE:
      config->transparentGreen = value;
      break;
    case GLX_TRANSPARENT_BLUE_VALUE:
      config->transparentBlue = value;
      break;
    case GLX_TRANSPARENT_ALPHA_VALUE:
      config->transparentAlpha = value;
      break;
    case GLX_SAMPLES:
      if (value > 1) config->flags |= glxVisualMultisampled | uint32_t(value & 15) << glxVisualSamplesShift;
      break;
  }
}

}  // namespace

std::vector<GlxVisualConfig> readVisuals(Display* display, const ServerExtension& glx, int screen) {
  std::vector<GlxVisualConfig> visuals;
  {
    ServerCall call(display, glx, GlxGetVisualConfigs, GlxScreenRequest{{}, uint32_t(screen)});
    GlxConfigsReply reply;
    constexpr uint32_t fixedWords = sizeof(GlxVisualWords) / 4;
    if (!call.receive(&reply) || reply.count < fixedWords) return visuals;
    for (uint32_t i = 0; i < reply.configs; ++i) {
      GlxVisualWords w;
      if (!call.read(&w, sizeof(w))) break;
      GlxVisualConfig config{};
      config.visualId = w.visual;
      config.visualClass = int32_t(w.visualClass);
      config.flags = w.rgba ? uint32_t(glxVisualRgba) : 0;
      config.redSize = int32_t(w.red);
      config.greenSize = int32_t(w.green);
      config.blueSize = int32_t(w.blue);
      config.alphaSize = int32_t(w.alpha);
      config.accumRedSize = int32_t(w.accumRed);
      config.accumGreenSize = int32_t(w.accumGreen);
      config.accumBlueSize = int32_t(w.accumBlue);
      config.accumAlphaSize = int32_t(w.accumAlpha);
      config.doubleBuffer = int32_t(w.doubleBuffer);
      config.stereo = int32_t(w.stereo);
      config.bufferSize = int32_t(w.bufferSize);
      config.depthSize = int32_t(w.depth);
      config.stencilSize = int32_t(w.stencil);
      config.auxBuffers = int32_t(w.auxBuffers);
      config.level = int32_t(w.level);
      config.visualRating = GLX_NONE;
      config.transparentPixel = GLX_NONE;
      for (uint32_t word = fixedWords; word + 1 < reply.count; word += 2) {
        uint32_t pair[2];
        if (!call.read(pair, sizeof(pair))) break;
        setVisualProperty(pair[0], int32_t(pair[1]), &config);
      }
      if ((reply.count - fixedWords) % 2) {
        uint32_t odd;
        call.read(&odd, sizeof(odd));
      }
      visuals.push_back(config);
    }
  }
  for (GlxVisualConfig& config : visuals) readColourMasks(display, screen, &config);
  return visuals;
}

bool configAttribute(const __GLXFBConfigRec& config, int name, int* value) {
  const GlxVisualConfig& v = *config.visual;
  const bool rgba = v.flags & glxVisualRgba;
  // Upper limits. Whether the driver can create a pbuffer of some size is only known when it tries.
  constexpr int largestPbufferWidth = 2048, largestPbufferHeight = 1536;
  switch (name) {
    case GLX_USE_GL:
      *value = 1;
      break;
    case GLX_BUFFER_SIZE:
      // GLX includes the alpha bits, while the server reports the window's depth.
      *value = rgba ? v.redSize + v.greenSize + v.blueSize + v.alphaSize : v.bufferSize;
      break;
    case GLX_LEVEL:
      *value = v.level;
      break;
    case GLX_RGBA:
      *value = rgba;
      break;
    case GLX_DOUBLEBUFFER:
      *value = v.doubleBuffer != 0;
      break;
    case GLX_STEREO:
      *value = v.stereo != 0;
      break;
    case GLX_AUX_BUFFERS:
      *value = v.auxBuffers;
      break;
    case GLX_RED_SIZE:
      *value = v.redSize;
      break;
    case GLX_GREEN_SIZE:
      *value = v.greenSize;
      break;
    case GLX_BLUE_SIZE:
      *value = v.blueSize;
      break;
    case GLX_ALPHA_SIZE:
      *value = v.alphaSize;
      break;
    case GLX_DEPTH_SIZE:
      *value = v.depthSize;
      break;
    case GLX_STENCIL_SIZE:
      *value = v.stencilSize;
      break;
    case GLX_ACCUM_RED_SIZE:
      *value = v.accumRedSize;
      break;
    case GLX_ACCUM_GREEN_SIZE:
      *value = v.accumGreenSize;
      break;
    case GLX_ACCUM_BLUE_SIZE:
      *value = v.accumBlueSize;
      break;
    case GLX_ACCUM_ALPHA_SIZE:
      *value = v.accumAlphaSize;
      break;
    case GLX_SAMPLE_BUFFERS:
      *value = samplesOf(v) > 0;
      break;
    case GLX_SAMPLES:
      *value = samplesOf(v);
      break;
    case GLX_CONFIG_CAVEAT:
      *value = v.visualRating ? v.visualRating : GLX_NONE;
      break;
    case GLX_X_VISUAL_TYPE:
      *value = !config.window ? GLX_NONE : v.visualClass == TrueColor ? GLX_TRUE_COLOR : GLX_DIRECT_COLOR;
      break;
    case GLX_TRANSPARENT_TYPE:
      *value = v.transparentPixel ? v.transparentPixel : GLX_NONE;
      break;
    case GLX_TRANSPARENT_INDEX_VALUE:
      *value = v.transparentIndex;
      break;
    case GLX_TRANSPARENT_RED_VALUE:
      *value = v.transparentRed;
      break;
    case GLX_TRANSPARENT_GREEN_VALUE:
      *value = v.transparentGreen;
      break;
    case GLX_TRANSPARENT_BLUE_VALUE:
      *value = v.transparentBlue;
      break;
    case GLX_TRANSPARENT_ALPHA_VALUE:
      *value = v.transparentAlpha;
      break;
    case GLX_VISUAL_ID:
      *value = config.window ? int(v.visualId) : 0;
      break;
    case GLX_FBCONFIG_ID:
      *value = int(v.visualId);
      break;
    case GLX_SCREEN:
      *value = config.screen;
      break;
    case GLX_X_RENDERABLE:
      *value = config.window;
      break;
    case GLX_DRAWABLE_TYPE:
      *value = config.window ? GLX_WINDOW_BIT : 0;
      if (rgba && !v.stereo) *value |= GLX_PBUFFER_BIT | (config.window ? GLX_PIXMAP_BIT : 0);
      break;
    case GLX_RENDER_TYPE:
      *value = v.flags & glxVisualFloat ? GLX_RGBA_FLOAT_BIT_ARB : rgba ? GLX_RGBA_BIT : GLX_COLOR_INDEX_BIT;
      break;
    case GLX_MAX_PBUFFER_WIDTH:
      *value = largestPbufferWidth;
      break;
    case GLX_MAX_PBUFFER_HEIGHT:
      *value = largestPbufferHeight;
      break;
    case GLX_MAX_PBUFFER_PIXELS:
      *value = largestPbufferWidth * largestPbufferHeight;
      break;
    default:
      return false;
  }
  return true;
}

namespace {

enum class Match { Exact, AtLeast, Mask };

struct Criterion {
  Match match;
  int otherwise;  // default, if the program gives no value
};

constexpr int any = int(GLX_DONT_CARE);

const std::map<int, Criterion> criteria = {
    {GLX_BUFFER_SIZE, {Match::AtLeast, 0}},
    {GLX_LEVEL, {Match::Exact, 0}},
    {GLX_DOUBLEBUFFER, {Match::Exact, any}},
    {GLX_STEREO, {Match::Exact, 0}},
    {GLX_AUX_BUFFERS, {Match::AtLeast, 0}},
    {GLX_RED_SIZE, {Match::AtLeast, 0}},
    {GLX_GREEN_SIZE, {Match::AtLeast, 0}},
    {GLX_BLUE_SIZE, {Match::AtLeast, 0}},
    {GLX_ALPHA_SIZE, {Match::AtLeast, 0}},
    {GLX_DEPTH_SIZE, {Match::AtLeast, 0}},
    {GLX_STENCIL_SIZE, {Match::AtLeast, 0}},
    {GLX_ACCUM_RED_SIZE, {Match::AtLeast, 0}},
    {GLX_ACCUM_GREEN_SIZE, {Match::AtLeast, 0}},
    {GLX_ACCUM_BLUE_SIZE, {Match::AtLeast, 0}},
    {GLX_ACCUM_ALPHA_SIZE, {Match::AtLeast, 0}},
    {GLX_SAMPLE_BUFFERS, {Match::AtLeast, 0}},
    {GLX_SAMPLES, {Match::AtLeast, 0}},
    {GLX_RENDER_TYPE, {Match::Mask, GLX_RGBA_BIT}},
    {GLX_DRAWABLE_TYPE, {Match::Mask, GLX_WINDOW_BIT}},
    {GLX_X_RENDERABLE, {Match::Exact, any}},
    {GLX_X_VISUAL_TYPE, {Match::Exact, any}},
    {GLX_CONFIG_CAVEAT, {Match::Exact, any}},
    {GLX_TRANSPARENT_TYPE, {Match::Exact, GLX_NONE}},
    {GLX_TRANSPARENT_INDEX_VALUE, {Match::Exact, any}},
    {GLX_TRANSPARENT_RED_VALUE, {Match::Exact, any}},
    {GLX_TRANSPARENT_GREEN_VALUE, {Match::Exact, any}},
    {GLX_TRANSPARENT_BLUE_VALUE, {Match::Exact, any}},
    {GLX_TRANSPARENT_ALPHA_VALUE, {Match::Exact, any}},
};

bool fits(int have, int want, Match match) {
  if (want == any) return true;
  switch (match) {
    case Match::Exact:
      return have == want;
    case Match::AtLeast:
      return have >= want;
    case Match::Mask:
      return (have & want) == want;
  }
  return false;
}

}  // namespace

std::vector<const __GLXFBConfigRec*> chooseConfigs(const std::vector<__GLXFBConfigRec>& configs, const int* wanted) {
  std::map<int, int> want;
  for (const auto& [name, criterion] : criteria) want[name] = criterion.otherwise;
  int id = any;
  for (; wanted && *wanted; wanted += 2) {
    if (*wanted == GLX_FBCONFIG_ID) {
      id = wanted[1];
    } else if (want.contains(*wanted)) {
      want[*wanted] = wanted[1];
    } else if (*wanted != GLX_MAX_PBUFFER_WIDTH && *wanted != GLX_MAX_PBUFFER_HEIGHT &&
               *wanted != GLX_MAX_PBUFFER_PIXELS && *wanted != GLX_VISUAL_ID) {
      return {};  // an unknown attribute is an error
    }
  }
  auto value = [](const __GLXFBConfigRec& config, int name) {
    int v = 0;
    configAttribute(config, name, &v);
    return v;
  };

  std::vector<const __GLXFBConfigRec*> chosen;
  for (const __GLXFBConfigRec& config : configs) {
    if (id != any) {  // all other attributes are ignored
      if (value(config, GLX_FBCONFIG_ID) == id) return {&config};
      continue;
    }
    if (std::all_of(criteria.begin(), criteria.end(),
                    [&](const auto& c) { return fits(value(config, c.first), want[c.first], c.second.match); }))
      chosen.push_back(&config);
  }

  // Total size of the components that the program has asked for, of which more is better.
  auto bitsAsked = [&](const __GLXFBConfigRec& config, std::initializer_list<int> names) {
    int bits = 0;
    for (int name : names)
      if (want[name] != any && want[name] > 0) bits += value(config, name);
    return bits;
  };
  auto rank = [&](const __GLXFBConfigRec& config) {
    return std::array{
        value(config, GLX_CONFIG_CAVEAT),  // GLX_NONE < GLX_SLOW_CONFIG < GLX_NON_CONFORMANT_CONFIG
        -bitsAsked(config, {GLX_RED_SIZE, GLX_GREEN_SIZE, GLX_BLUE_SIZE, GLX_ALPHA_SIZE}),
        value(config, GLX_BUFFER_SIZE), value(config, GLX_DOUBLEBUFFER), value(config, GLX_AUX_BUFFERS),
        value(config, GLX_SAMPLE_BUFFERS), value(config, GLX_SAMPLES), -value(config, GLX_DEPTH_SIZE),
        value(config, GLX_STENCIL_SIZE),
        -bitsAsked(config, {GLX_ACCUM_RED_SIZE, GLX_ACCUM_GREEN_SIZE, GLX_ACCUM_BLUE_SIZE, GLX_ACCUM_ALPHA_SIZE}),
        // Not a GLX rule: configurations without an accumulation buffer are cheaper.
        value(config, GLX_ACCUM_RED_SIZE)};
  };
  std::stable_sort(chosen.begin(), chosen.end(), [&](auto* a, auto* b) { return rank(*a) < rank(*b); });
  return chosen;
}
