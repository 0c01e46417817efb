// What display lists save: the same geometry with glBegin and glEnd in each frame, and from a list. Real time is that
// of the whole machine, CPU time that of the program alone.
#include <benchmark/benchmark.h>

#define GL_GLEXT_PROTOTYPES
// X's macros break the benchmark library's header when they come first.
#include <GL/gl.h>
#include <GL/glext.h>
#include <GL/glx.h>

#include <cmath>

#include "client/on_machine/bench_window.h"

namespace {

constexpr int size = 256;

struct Window {
  Window() {
    openBenchWindow(size, {GLX_DEPTH_SIZE, 16});
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
  }
};

// A vertex and its normal on a wavy surface of `n` by `n` cells.
void point(int x, int y, int n) {
  const float u = 2 * static_cast<float>(x) / static_cast<float>(n) - 1,
              v = 2 * static_cast<float>(y) / static_cast<float>(n) - 1;
  const float height = std::sin(9 * u) * std::cos(7 * v);
  glNormal3f(-0.3f * height, 0.2f * height, 1);
  glVertex3f(0.9f * u, 0.9f * v, 0.5f * height);
}

constexpr int fields = 180;

void triangles() {
  glBegin(GL_TRIANGLES);
  for (int y = 0; y < fields; ++y)
    for (int x = 0; x < fields; ++x)
      for (const auto& [dx, dy] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 0}, {1, 1}, {0, 1}})
        point(x + dx, y + dy, fields);
  glEnd();
}
// Strips of ten vertices, as modelling programs draw them.
void strips() {
  for (int y = 0; y < fields; ++y)
    for (int x = 0; x < fields; x += 4) {
      glBegin(GL_TRIANGLE_STRIP);
      for (int i = 0; i <= 4; ++i) point(x + i, y, fields), point(x + i, y + 1, fields);
      glEnd();
    }
}
void quads() {
  for (int y = 0; y < fields; ++y)
    for (int x = 0; x < fields; ++x) {
      glBegin(GL_QUADS);
      for (const auto& [dx, dy] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) point(x + dx, y + dy, fields);
      glEnd();
    }
}
// Quads with one colour each.
void coloredQuads() {
  glEnable(GL_COLOR_MATERIAL);
  for (int y = 0; y < fields; ++y)
    for (int x = 0; x < fields; x += 2) {
      glBegin(GL_QUADS);
      glColor3f(static_cast<float>(x) / fields, static_cast<float>(y) / fields, 0);
      for (const auto& [dx, dy] : {std::pair{0, 0}, {2, 0}, {2, 1}, {0, 1}}) point(x + dx, y + dy, fields);
      glEnd();
    }
  glDisable(GL_COLOR_MATERIAL);
}
void lineStrips() {
  for (int y = 0; y < fields; ++y)
    for (int x = 0; x < fields; x += 6) {
      glBegin(GL_LINE_STRIP);
      for (int i = 0; i <= 6; ++i) point(x + i, y, fields);
      glEnd();
    }
}
// Strips with their own colours and matrices, which a list cannot merge.
void parts() {
  for (int part = 0; part < 500; ++part) {
    glPushMatrix();
    glTranslatef(0.001f * static_cast<float>(part % 100), 0, 0);
    glColor3f(1, 0.5f, 0);
    glBegin(GL_TRIANGLE_STRIP);
    for (int i = 0; i < 12; ++i) point(i, i % 2, 20);
    glEnd();
    glPopMatrix();
  }
}

void settle() {
  static const Window window;
  glFinish();
}

template <class Draw>
void frames(benchmark::State& state, Draw drawOnce) {
  drawOnce();
  glFinish();
  for (auto _ : state) {
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    drawOnce();
    glFinish();
  }
}

void immediately(benchmark::State& state, void (*geometry)()) {
  settle();
  frames(state, geometry);
}
void fromList(benchmark::State& state, void (*geometry)()) {
  settle();
  glNewList(1, GL_COMPILE);
  geometry();
  glEndList();
  frames(state, [] { glCallList(1); });
  glDeleteLists(1, 1);
}
// Outside of the view.
void fromListBehind(benchmark::State& state, void (*geometry)()) {
  glPushMatrix();
  glTranslatef(0, 5, 0);
  fromList(state, geometry);
  glPopMatrix();
}
// A list for each quad, as for glyphs and symbols.
void manyLists(benchmark::State& state) {
  settle();
  constexpr int lists = 2000;
  for (int i = 0; i < lists; ++i) {
    glNewList(static_cast<GLuint>(1 + i), GL_COMPILE);
    glBegin(GL_QUADS);
    for (const auto& [dx, dy] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) point(i % 40 + dx, i / 40 + dy, 50);
    glEnd();
    glEndList();
  }
  frames(state, [] {
    for (GLuint i = 1; i <= lists; ++i) glCallList(i);
  });
  glDeleteLists(1, lists);
}
// Compiled again in each frame, and drawn once.
void shortLived(benchmark::State& state, void (*geometry)()) {
  settle();
  frames(state, [geometry] {
    glNewList(1, GL_COMPILE);
    geometry();
    glEndList();
    glCallList(1);
  });
  glDeleteLists(1, 1);
}

#define GROUP(name, title)                                                                                 \
  BENCHMARK_CAPTURE(immediately, name, name)->Name("lists of " title "/glBegin and glEnd")->UseRealTime(); \
  BENCHMARK_CAPTURE(fromList, name, name)->Name("lists of " title "/glCallList")->UseRealTime();
GROUP(triangles, "triangles")
BENCHMARK_CAPTURE(fromListBehind, triangles, triangles)->Name("lists of triangles/out of sight")->UseRealTime();
GROUP(strips, "strips")
BENCHMARK_CAPTURE(shortLived, strips, strips)->Name("lists of strips/made for each frame")->UseRealTime();
GROUP(quads, "quadrangles")
GROUP(coloredQuads, "coloured quadrangles")
GROUP(lineStrips, "lines")
GROUP(parts, "parts")
BENCHMARK(manyLists)->Name("lists of parts/2000 lists of one quadrangle")->UseRealTime();

}  // namespace
