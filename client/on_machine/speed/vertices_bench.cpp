// 200,000 small triangles from a display list, and the same with glBegin and glEnd.
#include <GL/gl.h>

#include "client/on_machine/speed/compare.h"

namespace {

// Precomputed, so that the time is not that of the surface's formula.
struct Point {
  GLfloat normal[3], place[3];
};
constexpr int columns = 400, rows = 250;

const std::vector<Point>& points() {
  static const std::vector<Point> all = [] {
    std::vector<Point> made;
    for (int row = 0; row <= rows; ++row)
      for (int column = 0; column <= columns; ++column) {
        const float u = 2.0f * static_cast<float>(column) / columns - 1, v = 2.0f * static_cast<float>(row) / rows - 1;
        made.push_back({{-u, -v, 1}, {0.9f * u, 0.9f * v, u * u - v * v}});
      }
    return made;
  }();
  return all;
}

void sheet() {
  const Point* const all = points().data();
  glBegin(GL_TRIANGLES);
  for (int row = 0; row < rows; ++row)
    for (int column = 0; column < columns; ++column)
      for (const int next : {0, 1, columns + 2, 0, columns + 2, columns + 1}) {
        const Point& point = all[row * (columns + 1) + column + next];
        glNormal3fv(point.normal);
        glVertex3fv(point.place);
      }
  glEnd();
}

void setUp() {
  glEnable(GL_DEPTH_TEST);
  glEnable(GL_LIGHTING);
  glEnable(GL_LIGHT0);
}
void setUpList() {
  setUp();
  glNewList(1, GL_COMPILE);
  sheet();
  glEndList();
}
void drawList() {
  turn();
  glCallList(1);
}
void drawAgain() {
  turn();
  sheet();
}

}  // namespace

const std::vector<Scene> scenes = {
    {"200,000 triangles from a list", drawList, 300, 300, 1, 1, false, false, setUpList},
    {"the same by glBegin and glEnd", drawAgain, 300, 300, 1, 1, false, false, setUp},
};
