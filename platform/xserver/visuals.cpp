#include "platform/xserver/visuals.h"

namespace xserver {

std::vector<uint32_t> sampleCounts{1};

const std::vector<PixmapFormat>& pixmapFormats() {
  static const std::vector<PixmapFormat> formats{{1, 1}, {4, 8}, {8, 8}, {16, 16}, {24, 32}, {32, 32}};
  return formats;
}

const std::vector<BufferConfig>& bufferConfigs() {
  static const std::vector<BufferConfig> configs = [] {
    std::vector<BufferConfig> all;
    for (uint32_t samples : sampleCounts)
      for (bool accumulation : {true, false})
        for (bool stencil : {true, false})
          for (bool doubleBuffer : {true, false})
            all.push_back({accumulation, stencil, doubleBuffer, accumulation ? 1 : samples});
    return all;
  }();
  return configs;
}

const std::vector<Visual>& visuals() {
  static const std::vector<Visual> all = [] {
    std::vector<Visual> made;
    for (size_t i = 0; i < bufferConfigs().size(); ++i)
      made.push_back({Id(firstVisualId + i), 24, 0xFF0000, 0xFF00, 0xFF, 8});
    return made;
  }();
  return all;
}

const Visual* findVisual(Id id) {
  for (const Visual& visual : visuals())
    if (visual.id == id) return &visual;
  return nullptr;
}

// Programs that take the default visual for OpenGL mostly want two buffers with depth and stencil, and no accumulation.
const Visual* defaultVisual() {
  for (size_t i = 0; i < bufferConfigs().size(); ++i) {
    const BufferConfig& config = bufferConfigs()[i];
    if (!config.accumulation && config.stencil && config.doubleBuffer) return &visuals()[i];
  }
  return &visuals()[0];
}

}  // namespace xserver
