// What different roads made of one scene: colours, depths and stencils, compared but for what GL leaves open.
#pragma once

#include <GL/gl.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

namespace scenes {

constexpr int size = 64;  // of the window

struct Picture {
  std::vector<std::uint8_t> color = std::vector<std::uint8_t>(size * size * 4);
  std::vector<float> depth = std::vector<float>(size * size);
  std::vector<std::uint8_t> stencil = std::vector<std::uint8_t>(size * size);
  GLenum error = GL_NO_ERROR;
};

inline Picture readPicture() {
  Picture picture;
  glReadPixels(0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, picture.color.data());
  glReadPixels(0, 0, size, size, GL_DEPTH_COMPONENT, GL_FLOAT, picture.depth.data());
  glReadPixels(0, 0, size, size, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, picture.stencil.data());
  picture.error = glGetError();
  return picture;
}

// Does the pixel lie between those that the other picture has there and beside it? Corners are rounded to a grid, which
// moves a steep slope by a part of a pixel.
inline bool fits(const Picture& one, const Picture& other, int x, int y, int reach) {
  const auto between = [&](auto Picture::*plane, int channels, int channel, auto tolerance, float part) {
    const auto range = [&](int around) {
      float least = INFINITY, most = -INFINITY;
      for (int v = std::max(y - around, 0); v <= std::min(y + around, size - 1); ++v)
        for (int u = std::max(x - around, 0); u <= std::min(x + around, size - 1); ++u) {
          const auto value =
              static_cast<float>((other.*plane)[static_cast<std::size_t>((v * size + u) * channels + channel)]);
          least = std::min(least, value), most = std::max(most, value);
        }
      return std::pair{least, most};
    };
    const auto [least, most] = range(reach);
    const auto [low, high] = range(1);
    const auto value = static_cast<float>((one.*plane)[static_cast<std::size_t>((y * size + x) * channels + channel)]);
    const float allowed = tolerance + part * (high - low);
    return value + allowed >= least && value <= most + allowed;
  };
  constexpr float moved = 0.1f;
  for (int channel = 0; channel < 4; ++channel)
    if (!between(&Picture::color, 4, channel, 6.0f, moved)) return false;
  return between(&Picture::depth, 1, 0, 3e-3f, moved) && between(&Picture::stencil, 1, 0, 0.0f, 0);
}

// An edge may lie one pixel further on, which GL leaves open.
struct Differences {
  std::vector<int> areas, edges;  // pixels
  bool matter() const { return areas.size() > 12 || edges.size() > 200; }
};

inline Differences compare(const Picture& a, const Picture& b) {
  Differences found;
  for (int y = 0; y < size; ++y)
    for (int x = 0; x < size; ++x)
      if (!fits(a, b, x, y, 0))
        (fits(a, b, x, y, 1) || fits(b, a, x, y, 1) ? found.edges : found.areas).push_back(y * size + x);
  return found;
}

}  // namespace scenes
