// Of a texture, what becomes instructions of the fragment program that samples it.
#pragma once

#include <cstdint>

enum DepthMode : std::uint8_t { DEPTH_AS_ALPHA, DEPTH_AS_LUMINANCE, DEPTH_AS_INTENSITY };

struct SampledTexture {
  std::uint8_t target;    // TextureTargetIndex, for samplers whose declaration leaves it open
  bool depth;             // the rest is 0 without
  bool compared;          // by the texture's own mode
  std::uint8_t function;  // from GL_NEVER
  DepthMode mode;

  bool operator==(const SampledTexture&) const = default;
};
