// The screen's visuals. There is one for each configuration of OpenGL buffers, so that the two have the same ids.
#pragma once
#include <vector>

#include "platform/xserver/records.h"

namespace xserver {

inline constexpr Id rootId = 0x10, colormapId = 0x11, firstVisualId = 0x21;

struct PixmapFormat {
  int depth, bits;
};
const std::vector<PixmapFormat>& pixmapFormats();

const std::vector<Visual>& visuals();
const Visual* findVisual(Id id);  // null when there is none

// How many samples a pixel may have; the card says, before the first visual is asked for.
extern std::vector<uint32_t> sampleCounts;

// The buffers of visual i are configuration i.
struct BufferConfig {
  bool accumulation, stencil, doubleBuffer;
  uint32_t samples;
};
const std::vector<BufferConfig>& bufferConfigs();
const Visual* defaultVisual();

}  // namespace xserver
