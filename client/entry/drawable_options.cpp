// How a new drawable is to be drawn to: tuning options, the screen's antialiasing, what its visual asks.
#include "client/context/chip/device_ids.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/entry/screen.h"
#include "client/entry/two_gpus.h"

namespace {

bool option(const char* name) { return GetDefaultAndReadRegistry(nullptr, name) & 1; }

struct FlagOption {
  const char* name;
  bool DrawableOptions::*field;
};
constexpr FlagOption plainFlags[] = {
    {"SwapDisabled", &DrawableOptions::swapDisabled},
    {"ClearBackThroughFront", &DrawableOptions::clearBackThroughFront},
    {"PrivateBuffers", &DrawableOptions::privateBuffers},
    {"TrapOnError", &DrawableOptions::trapOnError},
    {"SkipTwoGpu", &DrawableOptions::skipTwoGpu},
    {"FastPath", &DrawableOptions::fastPath},
    {"KnownShaders", &DrawableOptions::knownShaders},
    {"NormalCubes", &DrawableOptions::normalCubes},
};
constexpr FlagOption selvoFlags[] = {
    {"Depth24Tuning", &DrawableOptions::depth24Tuning},
    {"ProgramMode", &DrawableOptions::programMode},
};
constexpr FlagOption compressionFlags[] = {
    {"CompressedDepth", &DrawableOptions::compressedDepth},
    {"HierarchicalZ", &DrawableOptions::hierarchicalZ},
    {"BlitFlag", &DrawableOptions::blitFlag},
};

template <std::size_t n>
void read(DrawableOptions& options, const FlagOption (&flags)[n]) {
  for (const FlagOption& flag : flags) options.*flag.field = option(flag.name);
}

void chooseMultisampling(GLDrawable* drawable) {
  const DDXParameterBlock& ddx = *drawable->screen->ddx;
  const GLModes& modes = *drawable->modes;
  const bool ofScreen = ddx.FSAASamples > 1 && ddx.flags & ddxFSAAEnable;
  drawable->multisampleMode = 0;
  drawable->samples = 1;
  // Without resolves nothing of it could be shown.
  if ((!ofScreen && modes.samples < 2) || modes.colorBits != 32 || !drawable->chip.hooks.colorBlt3D) return;
  drawable->multisampleMode = modes.samples < 2 ? 3 : 4;
  const auto wanted = static_cast<float>(modes.samples < 2 ? static_cast<int>(ddx.FSAASamples) : modes.samples);
  int pattern = 3;
  while (pattern && drawable->chip.sampleCounts[pattern][0] > wanted) --pattern;
  drawable->samplePattern = drawable->chip.sampleCounts[pattern];
  drawable->samples = drawable->samplePattern[0];
  drawable->multisampleActive = drawable->samplePattern[0] > 1 || drawable->samplePattern[1] > 1;
  drawable->options.colorMaskFastClear = option("ColorMaskFastClear");
  drawable->options.alphaToAll = option("AlphaToAll");
  drawable->options.hiddenMultisample = option("HiddenMultisample") && __glDevice->hiddenMemory;
}

}  // namespace

extern "C" void tnxX11ReadDrawableOptions(GLDrawable* drawable) {
  const DDXParameterBlock& ddx = *drawable->screen->ddx;
  const std::uint32_t deviceId = drawable->screen->asic.pciDeviceId;
  DrawableOptions& options = drawable->options;
  options = {};
  read(options, plainFlags);
  options.swapInterval = GetDefaultAndReadRegistry(nullptr, "SwapInterval");
  if (isListed(selvoIds, deviceId) || isListed(selvoExpressIds, deviceId)) read(options, selvoFlags);
  if (!option("NoCompression")) read(options, compressionFlags);
  // What the masks beside the depth buffers are for.
  drawable->chip.depthCompressible = drawable->chip.fastClears = options.hierarchicalZ;
  drawable->chip.zFillPass = option("ZFillPass");
  drawable->chip.reversibleDepth = options.hierarchicalZ && option("ReversedDepth");
  chooseMultisampling(drawable);
  chooseGpus(drawable, GetDefaultAndReadRegistry(nullptr, "TwoGpu"));
  // The screen's own buffers serve windows that share them, and have as many samples.
  const bool otherSamples = drawable->multisampleMode && drawable->samples != static_cast<float>(ddx.FSAASamples);
  if (ddx.flags & ddxPrivateBackZ || otherSamples) options.privateBuffers = true;
}
