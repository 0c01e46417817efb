#include "client/context/entry/gl_modes.h"

#include <cstring>

#include "abi/glx_visual_config.h"

namespace {

struct ChannelShifts {
  int red, green, blue, alpha;
};

ChannelShifts shiftsFor(int bits) {
  switch (bits) {
    case 16:
      return {11, 5, 0, 0};
    case 32:
      return {16, 8, 0, 24};
    case 64:
      return {32, 16, 0, 48};
    case 128:
      return {64, 32, 0, 96};
    default:
      return {};
  }
}

// A channel of a pixel with more than 32 bits is masked within its own dword, where it starts at the shift modulo 32.
std::uint32_t channelMask(int size, int shift) { return ((1u << (size & 31)) - 1) << (shift & 31); }

}  // namespace

extern "C" {

void tnxX11FormatGLModes(GLModes* modes, const DRIModes* source) {
  *modes = {};
  modes->rgba = source->flags & glxVisualRgba ? 1 : 0;
  modes->doubleBuffer = source->doubleBuffer;
  modes->stereo = source->stereo != 0;
  modes->one = 1;
  modes->redSize = source->redSize, modes->greenSize = source->greenSize;
  modes->blueSize = source->blueSize, modes->alphaSize = source->alphaSize;
  const int bits = source->redSize + source->greenSize + source->blueSize + source->alphaSize;
  const ChannelShifts shift = shiftsFor(bits);
  modes->colorBits = modes->rgba ? bits : source->indexSize;
  if (modes->colorBits == 128) {
    modes->redMask = modes->greenMask = modes->blueMask = modes->alphaMask = ~0u;
  } else {
    modes->redMask = channelMask(source->redSize, shift.red);
    modes->greenMask = channelMask(source->greenSize, shift.green);
    modes->blueMask = channelMask(source->blueSize, shift.blue);
    modes->alphaMask = channelMask(source->alphaSize, shift.alpha);
  }
  modes->accumRedSize = source->accumRedSize, modes->accumGreenSize = source->accumGreenSize;
  modes->accumBlueSize = source->accumBlueSize, modes->accumAlphaSize = source->accumAlphaSize;
  modes->depthSize = source->depthSize;
  modes->stencilSize = source->stencilSize;
  modes->colorIndexMode = !modes->rgba;
  modes->isFloat = (source->flags & glxVisualFloat) != 0;
  modes->samples = source->flags & glxVisualMultisampled ? source->flags >> glxVisualSamplesShift : 1;
}

int tnxX11CompareGLModes(const GLModes* a, const GLModes* b) { return std::memcmp(a, b, sizeof *a) != 0; }

}  // extern "C"
