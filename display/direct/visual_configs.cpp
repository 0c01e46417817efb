// The GL visuals of a screen.
#include "display/direct/Molen_dri.h"
#include "display/screen/families.h"
#include "xf86dri.h"

namespace {

// Constants of GLX.
enum : int { slowVisual = 0x8001, nothingSpecial = 0x8000, transparentIndex = 0x8009 };

// Fills the lists one visual after the other.
struct ConfigWriter {
  GlxVisualConfig* config;
  VisualPrivate* own;
  void add(const GlxVisualConfig& visual, std::uint32_t samples) {
    *config++ = visual;
    *own++ = {0, samples};
  }
};

GlxVisualConfig colourVisual(bool stereo, bool accumulation, bool stencil, bool doubled, bool slowAccumulation) {
  const int accumulated = accumulation ? 16 : 0;
  return {.visualId = ~0u,
          .visualClass = -1,
          .flags = glxVisualRgba,
          .redSize = 8,
          .greenSize = 8,
          .blueSize = 8,
          .alphaSize = 8,
          .redMask = 0x00FF0000,
          .greenMask = 0x0000FF00,
          .blueMask = 0x000000FF,
          .alphaMask = 0xFF000000,
          .accumRedSize = accumulated,
          .accumGreenSize = accumulated,
          .accumBlueSize = accumulated,
          .accumAlphaSize = accumulated,
          .doubleBuffer = doubled,
          .stereo = stereo,
          .bufferSize = 24,
          .depthSize = 24,
          .stencilSize = stencil ? 8 : 0,
          .visualRating = accumulation && slowAccumulation ? slowVisual : nothingSpecial,
          .transparentPixel = nothingSpecial};
}

GlxVisualConfig overlayVisual(const XScreen* screen, bool doubled) {
  return {.visualId = ~0u,
          .visualClass = X_PSEUDO_COLOR,
          .doubleBuffer = doubled,
          .bufferSize = 8,
          .level = 1,
          .visualRating = nothingSpecial,
          .transparentPixel = transparentIndex,
          .transparentIndex = screen->colorKey};
}

}  // namespace

extern "C" int MolenInitVisualConfigs(XServerScreen* running) {
  const XScreen* screen = running->driver;
  MolenScreenPrivate* record = screenRecord(running->driver);
  if (record->CurrentLayout.pixel_code != 32) return 0;
  const int modes = 1 + record->extraSampleModes;
  const int count = modes * (record->QBS ? 16 : 8) + (screen->overlayFlags ? 2 : 0);
  const auto room = static_cast<unsigned long>(count);
  auto* configs = static_cast<GlxVisualConfig*>(xf86calloc(room * sizeof(GlxVisualConfig)));
  auto* privates = static_cast<VisualPrivate*>(xf86calloc(room * sizeof(VisualPrivate)));
  auto** pointers = static_cast<void**>(xf86calloc(room * sizeof(void*)));
  if (!configs || !privates || !pointers) {
    xf86free(configs);
    xf86free(privates);
    xf86free(pointers);
    return 0;
  }
  ConfigWriter out = {configs, privates};
  const bool slow = !isNewer(record->ChipFamily);
  for (int mode = 0; mode < modes; mode++) {
    const std::uint32_t samples = mode ? record->sampleModes[mode] : 1;
    for (int rest = record->QBS ? 16 : 8; rest-- > 0;) {
      const bool accumulation = rest & 4;
      out.add(colourVisual(rest & 8, accumulation, rest & 2, rest & 1, slow), accumulation ? 1 : samples);
    }
  }
  if (screen->overlayFlags)
    for (const bool doubled : {true, false}) out.add(overlayVisual(screen, doubled), 0);
  for (int i = 0; i < count; i++) pointers[i] = &privates[i];
  record->numVisualConfigs = count;
  record->pVisualConfigs = configs;
  record->pVisualConfigsPriv = privates;
  GlxSetVisualConfigs(count, configs, pointers);
  return 1;
}
