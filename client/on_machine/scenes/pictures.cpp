/*
 * Reads the window back into pictures and judges whether two pictures agree despite small
 * differences in rounding. The comparison works pixel by pixel on colour, depth and stencil: a
 * mismatch that a neighbouring pixel explains counts as an edge, any other as an area. Limits for
 * both kinds are returned with the pixels found, so the caller decides. Numeric answers are
 * compared separately. The scene's offset comes from the shared `place`, which must be set before
 * the matrix is loaded.
 */
#include "client/on_machine/scenes/pictures.h"

#include <array>
#include <cmath>
#include <utility>

namespace scenes {
namespace {

// Minimum and maximum of a channel at a pixel and up to `around` pixels beside it.
template <class T>
std::pair<float, float> rangeAround(const std::vector<T>& plane, int channels, int channel, int x, int y, int around) {
  // The window is cut at the picture's borders but always contains the pixel itself, so the
  // infinities are replaced.
  float minimum = INFINITY, maximum = -INFINITY;
  for (int v = std::max(y - around, 0); v <= std::min(y + around, size - 1); ++v)
    for (int u = std::max(x - around, 0); u <= std::min(x + around, size - 1); ++u) {
      const auto value = static_cast<float>(plane[static_cast<std::size_t>((v * size + u) * channels + channel)]);
      minimum = std::min(minimum, value), maximum = std::max(maximum, value);
    }
  return {minimum, maximum};
}

// Colour is in steps of a byte, depth in the range from 0 to 1.
constexpr float colorTolerance = 6, depthTolerance = 3e-3f;

// Is the pixel within the range of the other image's pixels there and up to `reach` beside it? Vertices are snapped to
// a grid, which moves steep gradients by a fraction of a pixel.
bool fits(const Picture& one, const Picture& other, int x, int y, int reach) {
  const auto between = [&](auto Picture::*plane, int channels, int channel, float tolerance, float part) {
    const auto [minimum, maximum] = rangeAround(other.*plane, channels, channel, x, y, reach);
    // The gradient is taken from direct neighbours even when `reach` is 0. If they span 100 to
    // 200, the allowance for colour is 6 + 0.1 * 100 = 16.
    const auto [low, high] = rangeAround(other.*plane, channels, channel, x, y, 1);
    const auto value = static_cast<float>((one.*plane)[static_cast<std::size_t>((y * size + x) * channels + channel)]);
    const float allowed = tolerance + part * (high - low);
    return value + allowed >= minimum && value <= maximum + allowed;
  };
  constexpr float moved = 0.1f;
  for (int channel = 0; channel < 4; ++channel)
    if (!between(&Picture::color, 4, channel, colorTolerance, moved)) return false;
  // Stencil values are counts, so they get no tolerance.
  return between(&Picture::depth, 1, 0, depthTolerance, moved) && between(&Picture::stencil, 1, 0, 0.0f, 0);
}

// Number of pixels at an edge.
std::size_t countEdges(const Picture& picture) {
  std::size_t count = 0;
  for (int at = 0; at < size * size; ++at) {
    const auto changes = [&](const auto& plane, int channels, int channel, float tolerance) {
      const auto [minimum, maximum] = rangeAround(plane, channels, channel, at % size, at / size, 1);
      // Twice the tolerance, so a colour must change by more than 12 within the neighbourhood.
      return maximum - minimum > 2 * tolerance;
    };
    bool edge = changes(picture.depth, 1, 0, depthTolerance) || changes(picture.stencil, 1, 0, 0);
    for (int channel = 0; channel < 4 && !edge; ++channel) edge = changes(picture.color, 4, channel, colorTolerance);
    count += edge;
  }
  return count;
}

}  // namespace

std::vector<float> answers;
Place place;

bool answersDiffer(const Picture& a, const Picture& b) {
  constexpr float tolerance = 0.06f, share = 0.02f;
  // Lists of different lengths differ as well. For 10 and 10.2 the limit is 0.06 + 0.02 * 10.2 =
  // 0.264, so they agree.
  return !std::ranges::equal(a.answers, b.answers, [](float x, float y) {
    return std::fabs(x - y) <= tolerance + share * std::max(std::fabs(x), std::fabs(y));
  });
}

Picture readPicture() {
  Picture picture;
  glReadPixels(0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, picture.color.data());
  glReadPixels(0, 0, size, size, GL_DEPTH_COMPONENT, GL_FLOAT, picture.depth.data());
  glReadPixels(0, 0, size, size, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, picture.stencil.data());
  // Reading the error also clears it. It may stem from any earlier call, not just from the reads
  // above. `answers` is not filled here.
  picture.error = glGetError();
  return picture;
}

Differences compare(const Picture& a, const Picture& b, Edges edges) {
  Differences found;
  // Where surfaces cross, either may win the depth test. Nearly equal depths excuse the pixel, but
  // not at depth 1, where nothing was drawn.
  const auto crosses = [&](std::size_t at) {
    return edges == Edges::crossing && a.depth[at] < 1 && std::fabs(a.depth[at] - b.depth[at]) < depthTolerance / 10;
  };
  // Neighbours are tried in both directions, since a thin line may be present in only one picture.
  for (int y = 0; y < size; ++y)
    for (int x = 0; x < size; ++x)
      if (!fits(a, b, x, y, 0) && !crosses(static_cast<std::size_t>(y * size + x)))
        (fits(a, b, x, y, 1) || fits(b, a, x, y, 1) ? found.edges : found.areas).push_back(y * size + x);
  // Edges are counted only when the basic limit is exceeded, because that scans the whole picture;
  // 240 edge pixels allow 20 more.
  if (edges == Edges::anywhere)
    found.areasAllowed = 40, found.edgesAllowed = size * size;
  else if (found.edges.size() > found.edgesAllowed)
    found.edgesAllowed += countEdges(a) / 12;
  return found;
}

// Replaces the current matrix. Vertices are scaled first and then moved, so the shift does not
// depend on the scale.
void loadSceneOffset() {
  glLoadIdentity();
  glTranslatef(place.aside, place.aside / 2, 0);
  glScalef(place.scale, place.scale, place.scale);
}

}  // namespace scenes
