// Images of a scene from different paths: colours, depths and stencils, compared except for what GL leaves undefined.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "client/core/gl_zox.h"

namespace scenes {

constexpr int size = 64;  // of the window

struct Picture {
  std::vector<std::uint8_t> color = std::vector<std::uint8_t>(size * size * 4);
  std::vector<float> depth = std::vector<float>(size * size);
  std::vector<std::uint8_t> stencil = std::vector<std::uint8_t>(size * size);
  GLenum error = GL_NO_ERROR;
  std::vector<float> answers = {};  // results of the scene's feedback and selection
};
extern std::vector<float> answers;

// Do the results of feedback and selection differ by more than rounding?
bool answersDiffer(const Picture& a, const Picture& b);

Picture readPicture();

struct Differences {
  std::vector<int> areas, edges;  // pixel indices
  std::size_t areasAllowed = 12, edgesAllowed = 40;
  bool matter() const { return areas.size() > areasAllowed || edges.size() > edgesAllowed; }
};

// An edge may be off by one pixel, which GL allows, but only at a limited number of pixels. `crossing`: where two wide
// lines with nearly the same depth cross, rounding decides which one is visible. `anywhere`: one image may have smooth
// edges where the other one's are sharp.
enum class Edges { sharp, crossing, anywhere };

Differences compare(const Picture& a, const Picture& b, Edges edges = Edges::sharp);

// A small offset and scale for the whole scene: `aside` in x, half of it in y.
struct Place {
  float aside = 0, scale = 1;
};
extern Place place;
void loadSceneOffset();

// Do the images differ wherever the scene is drawn? Rounding decides which face a sliver shows, in which column a
// vertical line between two is drawn, and which filter a texture with one texel per pixel gets. Such differences
// disappear when the scene is moved or scaled, faults do not.
template <class Scene, class Draw, class DrawOther>
bool differAtEveryOffset(const Scene& scene, Draw draw, DrawOther drawOther, Edges edges = Edges::sharp) {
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
