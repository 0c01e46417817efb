// Scenes of polygons that are drawn as lines or points, on one face or both: in all widths, with edge flags, clipped by
// planes and by the window.
#include <cmath>

#include "client/on_machine/scenes/random_scene.h"

namespace scenes {
namespace {

// Planar and convex, so that the outline does not depend on how the polygon is split. A primitive may have several.
Step outlined(Dice& dice) {
  Shape shape{.mode = dice.of<GLenum>(
                  {GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN, GL_QUADS, GL_QUAD_STRIP, GL_POLYGON, GL_POLYGON}),
              .way = Way(dice.below(6)),
              .attributes = COLOR | (dice.oneIn(3) ? 0 : EDGE),
              .vertices = {}};
  const bool polygon = shape.mode == GL_POLYGON, fan = shape.mode == GL_TRIANGLE_FAN;
  const float depth = dice.from(-0.4f, 0.4f), slope = dice.from(-0.5f, 0.5f);
  for (int shapes = polygon || fan ? 1 : dice.from(1, 2); shapes; --shapes) {
    const int corners = polygon || fan ? dice.from(3, 8) : shape.mode == GL_TRIANGLES ? 3 : 4;
    const bool strip = shape.mode == GL_TRIANGLE_STRIP || shape.mode == GL_QUAD_STRIP;
    const float x = dice.from(-0.8f, 0.8f), y = dice.from(-0.8f, 0.8f), radius = dice.from(0.3f, 1.2f),
                turn = dice.from(0.f, 6.f), way = dice.of({1.f, 1.f, -1.f});
    for (int i = 0; i < corners; ++i) {
      const int corner = strip && i > 1 ? 5 - i : i;
      const float angle = turn + way * 6.2832f * float(corner) / float(corners);
      Vertex vertex = randomVertex(dice);
      vertex.place = {x + radius * std::cos(angle), y + 0.8f * radius * std::sin(angle), 0};
      vertex.place[2] = depth + slope * vertex.place[0] + 0.1f * float(shapes);  // one in front of the other
      // Colours are linear and never clamped: otherwise the split into triangles would be visible.
      for (std::size_t c = 0; c < 3; ++c)
        vertex.color[c] = 0.5f + 0.15f * vertex.place[c % 2] * (c < 2 ? 1.f : -1.f) + 0.05f * vertex.place[0];
      vertex.color[3] = 1;
      shape.vertices.push_back(vertex);
    }
    if (strip) break;  // a second one would be connected to it
  }
  std::ostringstream text;
  text << "outline, mode " << shape.mode << ", way " << int(shape.way) << ", attributes " << shape.attributes << ":";
  for (const Vertex& vertex : shape.vertices) print(text, vertex.place), text << (vertex.edge ? "" : "-");
  return {text.str(), [shape] { shape.draw(); }};
}

}  // namespace

std::vector<Step> outlineScene(Dice& dice) {
  std::vector<Step> scene;
  const GLenum drawn = dice.of<GLenum>({GL_LINE, GL_LINE, GL_LINE, GL_POINT});
  scene.push_back(GL_STEP(glPolygonMode, face(dice), drawn));
  if (dice.oneIn(3)) scene.push_back(GL_STEP(glPolygonMode, face(dice), dice.of<GLenum>({GL_LINE, GL_POINT, GL_FILL})));
  scene.push_back(GL_STEP(glLineWidth, dice.of({1.f, 1.f, 1.5f, 2.f, 3.f, 4.f, 5.f, 7.f, 10.f})));
  scene.push_back(GL_STEP(glPointSize, dice.of({1.f, 2.f, 5.f, 9.f})));
  if (dice.oneIn(3)) scene.push_back(GL_STEP(glEnable, GLenum{GL_CULL_FACE}) + GL_STEP(glCullFace, face(dice)));
  if (dice.oneIn(4)) scene.push_back(GL_STEP(glFrontFace, GLenum{GL_CW}));
  if (dice.oneIn(4)) scene.push_back(GL_STEP(glShadeModel, GLenum{GL_FLAT}));
  if (dice.oneIn(4)) scene.push_back(GL_STEP(glEnable, GLenum{GL_DEPTH_TEST}));
  if (dice.oneIn(4))
    scene.push_back(GL_STEP(glLineStipple, dice.from(1, 3), GLushort{0x00FF}) +
                    GL_STEP(glEnable, GLenum{GL_LINE_STIPPLE}));
  for (GLenum plane = GL_CLIP_PLANE0; dice.oneIn(3) && plane < GL_CLIP_PLANE3; ++plane)
    scene.push_back(
        GL_STEP(glClipPlane, plane,
                std::array<double, 4>{dice.from(-1.f, 1.f), dice.from(-1.f, 1.f), 0, dice.from(0.f, 0.7f)}) +
        GL_STEP(glEnable, plane));
  if (dice.oneIn(4))
    scene.push_back(GL_STEP(glMatrixMode, GLenum{GL_PROJECTION}) + GL_STEP(glFrustum, -.6, .6, -.6, .6, 1., 10.) +
                    GL_STEP(glTranslatef, 0.f, 0.f, -2.f) + GL_STEP(glMatrixMode, GLenum{GL_MODELVIEW}));
  for (int count = dice.from(1, 3); count; --count) scene.push_back(outlined(dice));
  return scene;
}

}  // namespace scenes
