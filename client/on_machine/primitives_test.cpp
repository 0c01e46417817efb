// Primitives of every kind: covered pixels and provoking vertices.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <cmath>
#include <vector>

#include "client/on_machine/fragments.h"

namespace {

class Primitives : public Fragments {
 protected:
  struct Point {
    float x, y;
  };
  static void draw(GLenum kind, const std::vector<Point>& points) {
    glBegin(kind);
    for (const auto& [x, y] : points) glVertex2f(x, y);
    glEnd();
  }
  int lit() const {
    int count = 0;
    for (int y = 0; y < size; ++y)
      for (int x = 0; x < size; ++x) count += pixel(x, y) != std::array{0, 0, 0};
    return count;
  }
};

// Adjacent primitives cover each pixel of the window once, however many command buffers they need.
TEST_F(Primitives, HaveNoSeams) {
  constexpr int steps = 12000;
  std::vector<Point> strip, fan = {{32, 32}}, quads, triangles;
  const auto edge = [](int i) {  // once around the window
    const float at = 4.0f * size * float(i) / steps, along = std::fmod(at, float(size));
    switch (int(at) / size % 4) {
      case 0:
        return Point{along, 0};
      case 1:
        return Point{size, along};
      case 2:
        return Point{size - along, size};
      default:
        return Point{0, size - along};
    }
  };
  for (int i = 0; i <= steps; ++i) {
    const float x = float(size) * float(i) / steps, next = float(size) * float(i + 1) / steps;
    strip.insert(strip.end(), {{x, 0}, {x, size}});
    fan.push_back(edge(i));
    if (i == steps) break;
    quads.insert(quads.end(), {{x, 0}, {next, 0}, {next, size}, {x, size}});
    triangles.insert(triangles.end(), {{32, 32}, edge(i), edge(i + 1)});
  }
  const std::pair<GLenum, const std::vector<Point>*> shapes[] = {
      {GL_TRIANGLE_STRIP, &strip}, {GL_QUAD_STRIP, &strip}, {GL_TRIANGLE_FAN, &fan},
      {GL_POLYGON, &fan},          {GL_QUADS, &quads},      {GL_TRIANGLES, &triangles}};
  glEnable(GL_BLEND);
  glBlendFunc(GL_ONE, GL_ONE);
  glColor3ub(50, 100, 50);
  for (const auto& [kind, points] : shapes) {
    glClear(GL_COLOR_BUFFER_BIT);
    draw(kind, *points);
    show();
    int wrong = 0;
    for (int y = 0; y < size; ++y)
      for (int x = 0; x < size; ++x) wrong += pixel(x, y) != std::array{50, 100, 50};
    EXPECT_EQ(wrong, 0) << "kind " << kind;
  }
}

TEST_F(Primitives, KeepTheirColorsAsSprites) {
  glPointSize(9);
  glEnable(GL_POINT_SPRITE_ARB);
  glBegin(GL_POINTS);
  glColor3ub(0, 0, 255);
  glVertex2f(10, 10);
  glColor3ub(255, 128, 0);
  glVertex2f(40, 10);
  glEnd();
  show();
  EXPECT_EQ(pixel(10, 10), (std::array{0, 0, 255}));
  EXPECT_EQ(pixel(43, 13), (std::array{255, 128, 0}));
}

// Distance attenuation adds a point size to the vertex outputs, which other primitives must not be drawn with.
TEST_F(Primitives, KeepTheirTexturesAfterAttenuatedPoints) {
  const GLfloat shrinking[] = {0, 0, 1};
  glPointParameterfvARB(GL_POINT_DISTANCE_ATTENUATION_ARB, shrinking);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
  const std::array<GLubyte, 4> texel = {255, 128, 0, 255};
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texel.data());
  for (const bool textured : {false, true}) {
    glColor3ub(255, 255, textured ? 255 : 0);
    textured ? glEnable(GL_TEXTURE_2D) : glDisable(GL_TEXTURE_2D);
    glTexCoord2f(0.5, 0.25);
    draw(GL_POINTS, {{50, 50}});
    draw(GL_TRIANGLES, {{0, 0}, {40, 0}, {0, 40}});
    show();
    EXPECT_EQ(pixel(5, 5), textured ? (std::array{255, 128, 0}) : (std::array{255, 255, 0}));
  }
}

// With flat shading the last vertex of a primitive is the provoking one, in polygons the first.
TEST_F(Primitives, HaveTheProvokingVertexsColor) {
  glShadeModel(GL_FLAT);
  struct Case {
    GLenum kind;
    std::vector<Point> points;
    std::vector<int> owners;  // the provoking vertex of each element
    std::vector<Point> inside;
  };
  const Case cases[] = {
      {GL_TRIANGLE_STRIP, {{0, 0}, {0, 20}, {20, 0}, {20, 20}}, {2, 3}, {{5, 5}, {15, 15}}},
      {GL_TRIANGLE_FAN, {{0, 0}, {20, 0}, {20, 20}, {0, 20}}, {2, 3}, {{15, 5}, {5, 15}}},
      {GL_QUAD_STRIP, {{0, 0}, {0, 20}, {20, 0}, {20, 20}, {40, 0}, {40, 20}}, {3, 5}, {{10, 10}, {30, 10}}},
      {GL_QUADS, {{0, 0}, {20, 0}, {20, 20}, {0, 20}}, {3}, {{10, 10}}},
      {GL_POLYGON, {{0, 0}, {20, 0}, {20, 20}, {10, 30}, {0, 20}}, {0}, {{10, 10}}},
      {GL_LINE_STRIP, {{0, 5.5f}, {20, 5.5f}, {40, 5.5f}}, {1, 2}, {{10, 5}, {30, 5}}},
      {GL_LINES, {{0, 5.5f}, {20, 5.5f}, {30, 5.5f}, {50, 5.5f}}, {1, 3}, {{10, 5}, {40, 5}}}};
  for (const Case& shape : cases) {
    glClear(GL_COLOR_BUFFER_BIT);
    glBegin(shape.kind);
    for (std::size_t i = 0; i < shape.points.size(); ++i) {
      glColor3ub(GLubyte(40 * i + 40), 0, 0);
      glVertex2f(shape.points[i].x, shape.points[i].y);
    }
    glEnd();
    show();
    for (std::size_t i = 0; i < shape.owners.size(); ++i)
      EXPECT_EQ(pixel(int(shape.inside[i].x), int(shape.inside[i].y))[0], 40 * shape.owners[i] + 40)
          << "kind " << shape.kind << ", element " << i;
  }
}

TEST_F(Primitives, ApplyPolygonModesAndCulling) {
  const std::vector<Point> counterclockwise = {{4, 4}, {44, 4}, {44, 44}, {4, 44}};
  const std::vector<Point> clockwise(counterclockwise.rbegin(), counterclockwise.rend());
  constexpr int filled = 40 * 40, outline = 4 * 40, corners = 4;
  glPolygonMode(GL_BACK, GL_LINE);
  const auto count = [&](const std::vector<Point>& points) {
    glClear(GL_COLOR_BUFFER_BIT);
    draw(GL_QUADS, points);
    show();
    return lit();
  };
  EXPECT_EQ(count(counterclockwise), filled);
  EXPECT_NEAR(count(clockwise), outline, 4);
  glFrontFace(GL_CW);
  EXPECT_EQ(count(clockwise), filled);
  glPolygonMode(GL_BACK, GL_POINT);
  EXPECT_EQ(count(counterclockwise), corners);
  glEnable(GL_CULL_FACE);
  EXPECT_EQ(count(counterclockwise), 0);
  EXPECT_EQ(count(clockwise), filled);
  glCullFace(GL_FRONT);
  EXPECT_EQ(count(counterclockwise), corners);
  EXPECT_EQ(count(clockwise), 0);
}

// A light behind the polygons lights their backs, which have another material.
TEST_F(Primitives, AreLitOnBothSides) {
  const float toViewer[] = {0, 0, 1, 0}, awayFromViewer[] = {0, 0, -1, 0}, white[] = {1, 1, 1, 1};
  const float front[] = {1, 0, 0, 1}, back[] = {0, 0.5f, 1, 1}, none[] = {0, 0, 0, 1};
  glEnable(GL_LIGHTING);
  glEnable(GL_LIGHT0);
  glLightfv(GL_LIGHT0, GL_DIFFUSE, white);
  glLightModelfv(GL_LIGHT_MODEL_AMBIENT, none);
  glMaterialfv(GL_FRONT, GL_DIFFUSE, front);
  glMaterialfv(GL_BACK, GL_DIFFUSE, back);
  glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1);
  glNormal3f(0, 0, 1);
  const std::vector<Point> left = {{0, 0}, {32, 0}, {32, 64}, {0, 64}}, right = {{32, 0}, {32, 64}, {64, 64}, {64, 0}};
  for (const bool behind : {false, true}) {
    glLightfv(GL_LIGHT0, GL_POSITION, behind ? awayFromViewer : toViewer);
    draw(GL_QUADS, left);
    draw(GL_QUADS, right);
    show();
    expect(16, 30, {behind ? 0.0f : 1.0f, 0, 0}, "front");
    expect(48, 30, {0, behind ? 0.5f : 0.0f, behind ? 1.0f : 0.0f}, "back");
  }
}

}  // namespace
