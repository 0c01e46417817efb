// Server side of GLX: visuals and framebuffer configurations. The GL library handles contexts and rendering.
#include "abi/glx_visual_config.h"
#include "abi/glx_wire.h"
#include "platform/xserver/planes.h"
#include "platform/xserver/visuals.h"
#include "platform/xserver/x_extensions.h"

#define GLX_GLXEXT_LEGACY
#include <GL/glx.h>

namespace xserver {
namespace {

constexpr uint32_t majorVersion = 1, minorVersion = 4;

void queryVersion(const Request& request) {
  GlxQueryVersionReply answer{};
  answer.major = majorVersion;
  answer.minor = minorVersion;
  reply(request, answer);
}

void answerText(const Request& request, std::string text) {
  text += '\0';
  GlxStringReply answer{};
  answer.size = uint32_t(text.size());
  reply(request, answer, bytesOf(text));
}

void checkScreen(uint32_t screen) { check(screen == 0, BadValue, screen); }

void queryExtensionsString(const Request& request) {
  checkScreen(request.as<GlxScreenRequest>().screen);
  answerText(request, "");
}

void queryServerString(const Request& request) {
  auto& wire = request.as<GlxStringRequest>();
  checkScreen(wire.screen);
  switch (wire.name) {
    case GLX_VENDOR:
      return answerText(request, "mirvo");
    case GLX_VERSION:
      return answerText(request, "1.4");
    case GLX_EXTENSIONS:
      return answerText(request, "");
    default:
      throw ProtocolError{BadValue, wire.name};
  }
}

GlxVisualWords wordsOf(size_t index) {
  const BufferConfig& config = bufferConfigs()[index];
  GlxVisualWords words{};
  words.visual = visuals()[index].id;
  words.visualClass = TrueColor;
  words.rgba = 1;
  words.red = words.green = words.blue = words.alpha = 8;
  if (config.accumulation) words.accumRed = words.accumGreen = words.accumBlue = words.accumAlpha = 16;
  words.doubleBuffer = config.doubleBuffer;
  words.stereo = config.stereo;
  if (config.inPlanes) {
    words = {.visual = words.visual, .visualClass = PseudoColor};
    words.doubleBuffer = config.doubleBuffer;
    words.bufferSize = 8;
    words.level = 1;
    return words;
  }
  words.bufferSize = 24;
  words.depth = 24;
  words.stencil = config.stencil ? 8 : 0;
  return words;
}

using Pairs = std::vector<uint32_t>;

// Adds the {name, value} pairs that visuals and framebuffer configurations have in common.
void addCommonPairs(Pairs& pairs, const BufferConfig& config) {
  pairs.insert(pairs.end(), {GLX_CONFIG_CAVEAT, GLX_NONE, GLX_TRANSPARENT_TYPE,
                             uint32_t(config.inPlanes ? GLX_TRANSPARENT_INDEX : GLX_NONE), GLX_TRANSPARENT_INDEX_VALUE,
                             config.inPlanes ? clearPixel() : 0, GLX_SAMPLE_BUFFERS, config.samples > 1, GLX_SAMPLES,
                             config.samples > 1 ? config.samples : 0});
}

void getVisualConfigs(const Request& request) {
  checkScreen(request.as<GlxScreenRequest>().screen);
  std::vector<uint32_t> rows;
  for (size_t i = 0; i < bufferConfigs().size(); ++i) {
    GlxVisualWords words = wordsOf(i);
    auto first = reinterpret_cast<const uint32_t*>(&words);
    rows.insert(rows.end(), first, first + sizeof(words) / 4);
    addCommonPairs(rows, bufferConfigs()[i]);
  }
  GlxConfigsReply answer{};
  answer.configs = uint32_t(bufferConfigs().size());
  answer.count = uint32_t(rows.size() / bufferConfigs().size());
  reply(request, answer, bytesOf(rows));
}

void getFBConfigs(const Request& request) {
  checkScreen(request.as<GlxScreenRequest>().screen);
  std::vector<uint32_t> rows;
  for (size_t i = 0; i < bufferConfigs().size(); ++i) {
    GlxVisualWords words = wordsOf(i);
    rows.insert(rows.end(), {GLX_FBCONFIG_ID,
                             words.visual,
                             GLX_VISUAL_ID,
                             words.visual,
                             GLX_X_VISUAL_TYPE,
                             uint32_t(bufferConfigs()[i].inPlanes ? GLX_PSEUDO_COLOR : GLX_TRUE_COLOR),
                             GLX_X_RENDERABLE,
                             1,
                             GLX_RENDER_TYPE,
                             uint32_t(words.rgba ? GLX_RGBA_BIT : GLX_COLOR_INDEX_BIT),
                             GLX_DRAWABLE_TYPE,
                             GLX_WINDOW_BIT | GLX_PBUFFER_BIT,
                             GLX_BUFFER_SIZE,
                             words.bufferSize,
                             GLX_LEVEL,
                             words.level,
                             GLX_DOUBLEBUFFER,
                             words.doubleBuffer,
                             GLX_STEREO,
                             words.stereo,
                             GLX_AUX_BUFFERS,
                             0,
                             GLX_RED_SIZE,
                             words.red,
                             GLX_GREEN_SIZE,
                             words.green,
                             GLX_BLUE_SIZE,
                             words.blue,
                             GLX_ALPHA_SIZE,
                             words.alpha,
                             GLX_DEPTH_SIZE,
                             words.depth,
                             GLX_STENCIL_SIZE,
                             words.stencil,
                             GLX_ACCUM_RED_SIZE,
                             words.accumRed,
                             GLX_ACCUM_GREEN_SIZE,
                             words.accumGreen,
                             GLX_ACCUM_BLUE_SIZE,
                             words.accumBlue,
                             GLX_ACCUM_ALPHA_SIZE,
                             words.accumAlpha});
    addCommonPairs(rows, bufferConfigs()[i]);
  }
  GlxConfigsReply answer{};
  answer.configs = uint32_t(bufferConfigs().size());
  answer.count = uint32_t(rows.size() / bufferConfigs().size() / 2);
  reply(request, answer, bytesOf(rows));
}

void ignore(const Request&) {}

void handle(const Request& request) {
  switch (request.client.minor) {
    case GlxQueryVersion:
      return call({queryVersion, sizeof(GlxQueryVersionRequest)}, request);
    case GlxGetVisualConfigs:
      return call({getVisualConfigs, sizeof(GlxScreenRequest)}, request);
    case GlxQueryExtensionsString:
      return call({queryExtensionsString, sizeof(GlxScreenRequest)}, request);
    case GlxQueryServerString:
      return call({queryServerString, sizeof(GlxStringRequest)}, request);
    case GlxClientInfo:
      return call({ignore, 4, true}, request);
    case GlxGetFBConfigs:
      return call({getFBConfigs, sizeof(GlxScreenRequest)}, request);
    default:
      throw ProtocolError{BadRequest};
  }
}

}  // namespace

// Numbers of events and errors in the GLX protocol; programs rely on their offsets.
void addGlx() { addExtension({glxExtensionName, handle, 17, 14}); }

}  // namespace xserver
