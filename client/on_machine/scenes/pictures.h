// What different roads made of one scene: colours, depths and stencils, compared but for what GL leaves open.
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
  std::vector<float> answers = {};  // to what the scene has asked meanwhile
};
extern std::vector<float> answers;

// Both in the same words. Fragments that are counted differ at edges.
bool answersDiffer(const Picture& a, const Picture& b);

Picture readPicture();

struct Differences {
  std::vector<int> areas, edges;  // pixels
  std::size_t areasAllowed = 12, edgesAllowed = 40;
  bool matter() const { return areas.size() > areasAllowed || edges.size() > edgesAllowed; }
};

// An edge may lie one pixel further on, which GL leaves open: here and there, not all along. But one picture may have
// soft edges where the other one's are sharp. Where two wide lines cross that are nearly as deep, it hangs on how the
// depths are rounded which of them shows.
enum class Edges { sharp, crossing, anywhere };

Differences compare(const Picture& a, const Picture& b, Edges edges = Edges::sharp);

// Scenes may be drawn a little beside their place, by so much in x and half of that in y, and a little larger.
struct Place {
  float aside = 0, scale = 1;
};
extern Place place;
void loadPlace();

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
