// What different roads made of one scene: colours, depths and stencils, compared but for what GL leaves open.
#pragma once

#include <GL/gl.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <utility>
#include <vector>

namespace scenes {

constexpr int size = 64;  // of the window

struct Picture {
  std::vector<std::uint8_t> color = std::vector<std::uint8_t>(size * size * 4);
  std::vector<float> depth = std::vector<float>(size * size);
  std::vector<std::uint8_t> stencil = std::vector<std::uint8_t>(size * size);
  GLenum error = GL_NO_ERROR;
  std::vector<float> answers = {};  // to what the scene has asked meanwhile
};
inline std::vector<float> answers;

// Both in the same words. Fragments that are counted differ at edges.
inline bool answersDiffer(const Picture& a, const Picture& b) {
  constexpr float tolerance = 0.06f, share = 0.02f;
  return !std::ranges::equal(a.answers, b.answers, [](float x, float y) {
    return std::fabs(x - y) <= tolerance + share * std::max(std::fabs(x), std::fabs(y));
  });
}

inline Picture readPicture() {
  Picture picture;
  glReadPixels(0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, picture.color.data());
  glReadPixels(0, 0, size, size, GL_DEPTH_COMPONENT, GL_FLOAT, picture.depth.data());
  glReadPixels(0, 0, size, size, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, picture.stencil.data());
  picture.error = glGetError();
  return picture;
}

// The least and the most that a plane of the picture has at a pixel and so far around it.
template <class T>
std::pair<float, float> rangeAround(const std::vector<T>& plane, int channels, int channel, int x, int y, int around) {
  float least = INFINITY, most = -INFINITY;
  for (int v = std::max(y - around, 0); v <= std::min(y + around, size - 1); ++v)
    for (int u = std::max(x - around, 0); u <= std::min(x + around, size - 1); ++u) {
      const auto value = static_cast<float>(plane[static_cast<std::size_t>((v * size + u) * channels + channel)]);
      least = std::min(least, value), most = std::max(most, value);
    }
  return {least, most};
}

constexpr float colorTolerance = 6, depthTolerance = 3e-3f;

// Does the pixel lie between those that the other picture has there and beside it? Corners are rounded to a grid, which
// moves a steep slope by a part of a pixel.
inline bool fits(const Picture& one, const Picture& other, int x, int y, int reach) {
  const auto between = [&](auto Picture::*plane, int channels, int channel, float tolerance, float part) {
    const auto [least, most] = rangeAround(other.*plane, channels, channel, x, y, reach);
    const auto [low, high] = rangeAround(other.*plane, channels, channel, x, y, 1);
    const auto value = static_cast<float>((one.*plane)[static_cast<std::size_t>((y * size + x) * channels + channel)]);
    const float allowed = tolerance + part * (high - low);
    return value + allowed >= least && value <= most + allowed;
  };
  constexpr float moved = 0.1f;
  for (int channel = 0; channel < 4; ++channel)
    if (!between(&Picture::color, 4, channel, colorTolerance, moved)) return false;
  return between(&Picture::depth, 1, 0, depthTolerance, moved) && between(&Picture::stencil, 1, 0, 0.0f, 0);
}

// How many pixels have a change beside them.
inline std::size_t countEdges(const Picture& picture) {
  std::size_t count = 0;
  for (int at = 0; at < size * size; ++at) {
    const auto changes = [&](const auto& plane, int channels, int channel, float tolerance) {
      const auto [least, most] = rangeAround(plane, channels, channel, at % size, at / size, 1);
      return most - least > 2 * tolerance;
    };
    bool edge = changes(picture.depth, 1, 0, depthTolerance) || changes(picture.stencil, 1, 0, 0);
    for (int channel = 0; channel < 4 && !edge; ++channel) edge = changes(picture.color, 4, channel, colorTolerance);
    count += edge;
  }
  return count;
}

struct Differences {
  std::vector<int> areas, edges;  // pixels
  std::size_t areasAllowed = 12, edgesAllowed = 40;
  bool matter() const { return areas.size() > areasAllowed || edges.size() > edgesAllowed; }
};

// An edge may lie one pixel further on, which GL leaves open: here and there, not all along. But one picture may have
// soft edges where the other one's are sharp. Where two wide lines cross that are nearly as deep, it hangs on how the
// depths are rounded which of them shows.
enum class Edges { sharp, crossing, anywhere };

inline Differences compare(const Picture& a, const Picture& b, Edges edges = Edges::sharp) {
  Differences found;
  const auto crosses = [&](std::size_t at) {
    return edges == Edges::crossing && a.depth[at] < 1 && std::fabs(a.depth[at] - b.depth[at]) < depthTolerance / 10;
  };
  for (int y = 0; y < size; ++y)
    for (int x = 0; x < size; ++x)
      if (!fits(a, b, x, y, 0) && !crosses(static_cast<std::size_t>(y * size + x)))
        (fits(a, b, x, y, 1) || fits(b, a, x, y, 1) ? found.edges : found.areas).push_back(y * size + x);
  if (edges == Edges::anywhere)
    found.areasAllowed = 40, found.edgesAllowed = size * size;
  else if (found.edges.size() > found.edgesAllowed)
    found.edgesAllowed += countEdges(a) / 12;
  return found;
}

// Scenes may be drawn a little beside their place, by so much in x and half of that in y, and a little larger.
struct Place {
  float aside = 0, scale = 1;
};
inline Place place;
inline void loadPlace() {
  glLoadIdentity();
  glTranslatef(place.aside, place.aside / 2, 0);
  glScalef(place.scale, place.scale, place.scale);
}

// Which face a sliver shows hangs on how its corners are rounded, and with it all of its picture; so does the column of
// an upright line between two, and the filter of a texture with a texel for each pixel. What is wrong is so wherever
// the scene lies, and however large it is.
template <class Scene, class Draw, class DrawOther>
bool differWherever(const Scene& scene, Draw draw, DrawOther drawOther, Edges edges = Edges::sharp) {
  constexpr Place places[] = {{}, {0.011f, 1}, {-0.007f, 0.98f}, {0.019f, 1.01f}, {-0.027f, 0.96f}, {0.037f, 1.03f}};
  const bool always = std::ranges::all_of(places, [&](const Place& other) {
    place = other;
    const Picture expected = draw(scene), found = drawOther(scene);
    return expected.error != found.error || answersDiffer(expected, found) || compare(expected, found, edges).matter();
  });
  place = {};
  return always;
}

}  // namespace scenes
