// The screen's visuals: one for each OpenGL buffer configuration, with the same index and id. A GrayScale visual
// without OpenGL can follow.
#pragma once
#include <vector>

#include "abi/glx_visual_config.h"
#include "platform/xserver/records.h"

namespace xserver {

inline constexpr Id rootId = 0x10, colormapId = 0x11, firstVisualId = 0x21;

struct PixmapFormat {
  int depth, bits;
};
const std::vector<PixmapFormat>& pixmapFormats();

const std::vector<Visual>& visuals();
const Visual* findVisual(Id id);  // null: unknown id

// The buffers of the visual with the same index.
struct BufferConfig {
  bool accumulation, stencil, doubleBuffer;
  uint32_t samples;
  bool stereo = false;
  bool inPlanes = false;  // colour index mode, in the overlay planes
  bool deep = false;      // depth 32, which toolkits look for if a program asks for alpha
};
const std::vector<BufferConfig>& bufferConfigs();

// The configurations that most drivers have, for each number of samples.
std::vector<GlxVisualConfig> usualConfigs(const std::vector<uint32_t>& sampleCounts);
inline uint32_t samplesOf(const GlxVisualConfig& config) {
  return config.flags & glxVisualMultisampled ? config.flags >> glxVisualSamplesShift & 15 : 1;
}
const Visual* defaultVisual();

}  // namespace xserver
