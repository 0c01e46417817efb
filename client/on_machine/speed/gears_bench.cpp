// Three flat-shaded gears from display lists in a small window, and an empty window to compare with.
#include <GL/gl.h>

#include <cmath>

#include "client/on_machine/speed/compare.h"

namespace {

struct Gear {
  float inner, outer, width;
  int teeth;
  float x, y, speed, start;
  float colour[4];
};
constexpr Gear gears[] = {{1, 4, 1, 20, -3, -2, 1, 0, {0.8f, 0.1f, 0, 1}},
                          {0.5f, 2, 2, 10, 3.1f, -2, -2, -9, {0, 0.8f, 0.2f, 1}},
                          {1.3f, 2, 0.5f, 10, -3.1f, 4.2f, -2, -25, {0.2f, 0.2f, 1, 1}}};
constexpr float depth = 0.7f;  // of a tooth

// A point of the outline, which has four for each tooth.
void corner(const Gear& gear, int step, float z) {
  const float angle = 1.5707963f * static_cast<float>(step) / static_cast<float>(gear.teeth);
  const float radius = gear.outer + (step % 4 == 1 || step % 4 == 2 ? depth / 2 : -depth / 2);
  glVertex3f(radius * std::cos(angle), radius * std::sin(angle), z);
}

void build(const Gear& gear) {
  const int steps = 4 * gear.teeth;
  const auto hole = [&](int step, float z) {
    const float angle = 1.5707963f * static_cast<float>(step) / static_cast<float>(gear.teeth);
    glVertex3f(gear.inner * std::cos(angle), gear.inner * std::sin(angle), z);
  };
  glShadeModel(GL_FLAT);
  for (const float side : {1.0f, -1.0f}) {
    const float z = side * gear.width / 2;
    glNormal3f(0, 0, side);
    glBegin(GL_QUAD_STRIP);
    for (int i = 0; i <= steps; ++i) {
      const int step = side > 0 ? i : steps - i;
      hole(step, z);
      corner(gear, step, z);
    }
    glEnd();
  }
  glBegin(GL_QUADS);
  for (int i = 0; i < steps; ++i) {
    const float angle = 1.5707963f * (static_cast<float>(i) + 0.5f) / static_cast<float>(gear.teeth);
    glNormal3f(std::cos(angle), std::sin(angle), 0);
    corner(gear, i, gear.width / 2);
    corner(gear, i, -gear.width / 2);
    corner(gear, i + 1, -gear.width / 2);
    corner(gear, i + 1, gear.width / 2);
  }
  glEnd();
  glShadeModel(GL_SMOOTH);
  glBegin(GL_QUAD_STRIP);
  for (int i = 0; i <= steps; i += 4) {
    const float angle = 1.5707963f * static_cast<float>(i) / static_cast<float>(gear.teeth);
    glNormal3f(-std::cos(angle), -std::sin(angle), 0);
    hole(i, -gear.width / 2);
    hole(i, gear.width / 2);
  }
  glEnd();
}

void setUp() {
  const GLfloat light[] = {5, 5, 10, 0};
  glLightfv(GL_LIGHT0, GL_POSITION, light);
  for (const GLenum capability : {GL_CULL_FACE, GL_LIGHTING, GL_LIGHT0, GL_DEPTH_TEST, GL_NORMALIZE})
    glEnable(capability);
  for (GLuint i = 0; i < 3; ++i) {
    glNewList(i + 1, GL_COMPILE);
    glMaterialfv(GL_FRONT, GL_AMBIENT_AND_DIFFUSE, gears[i].colour);
    build(gears[i]);
    glEndList();
  }
  glMatrixMode(GL_PROJECTION);
  glFrustum(-1, 1, -1, 1, 5, 60);
  glMatrixMode(GL_MODELVIEW);
  glTranslatef(0, 0, -40);
}

void draw() {
  static float angle = 0;
  angle += 2;
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  glPushMatrix();
  glRotatef(20, 1, 0, 0);
  glRotatef(30, 0, 1, 0);
  for (GLuint i = 0; i < 3; ++i) {
    glPushMatrix();
    glTranslatef(gears[i].x, gears[i].y, 0);
    glRotatef(gears[i].speed * angle + gears[i].start, 0, 0, 1);
    glCallList(i + 1);
    glPopMatrix();
  }
  glPopMatrix();
}

void clear() { glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT); }

}  // namespace

const std::vector<Scene> scenes = {
    {"three gears", draw, 300, 300, 1, 1, false, false, setUp},
    {"clear and swap", clear},
    {"clear and swap at 1024x768", clear, 1024, 768},
};
