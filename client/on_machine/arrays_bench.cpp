// Vertices per second from a program to the card. They are outside of the window, so nothing is rasterised, but the
// time includes the card's vertex processing.
#include <benchmark/benchmark.h>

#define GL_GLEXT_PROTOTYPES
// X's macros break the benchmark library's header when they come first.
#include <GL/gl.h>
#include <GL/glext.h>
#include <GL/glx.h>

#include <cstring>
#include <numeric>
#include <vector>

#include "client/on_machine/bench_window.h"

namespace {

constexpr int count = 3000;

struct Vertex {
  GLfloat position[3];
  GLubyte color[4];
};

struct Scene {
  Scene() {
    openBenchWindow();
    std::iota(indices.begin(), indices.end(), 0);
    glGenBuffersARB(1, &buffer);
    glBindBufferARB(GL_ARRAY_BUFFER, buffer);
    glBufferDataARB(GL_ARRAY_BUFFER, count * sizeof(Vertex), vertices.data(), GL_STATIC_DRAW);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_COLOR_ARRAY);
  }
  std::vector<Vertex> vertices = std::vector<Vertex>(count, {{5, 5, 0}, {1, 2, 3, 4}});
  std::vector<GLushort> indices = std::vector<GLushort>(count);
  GLuint buffer = 0;
};
Scene& scene() {
  static Scene only;
  return only;
}

constexpr int draws = 20;  // per glFinish: submitting is much faster than the card

void copy(benchmark::State& state) {
  std::vector<Vertex> to(count);
  for (auto _ : state) {
    for (int i = 0; i < draws; ++i) {
      std::memcpy(to.data(), scene().vertices.data(), count * sizeof(Vertex));
      benchmark::ClobberMemory();
    }
  }
}

template <class Draw>
void measure(benchmark::State& state, Draw drawOnce) {
  for (auto _ : state) {
    for (int i = 0; i < draws; ++i) drawOnce();
    glFinish();
  }
  state.SetItemsProcessed(state.iterations() * draws * count);
}

void draw(benchmark::State& state, bool inBuffer, bool indexed) {
  glBindBufferARB(GL_ARRAY_BUFFER, inBuffer ? scene().buffer : 0);
  const char* const base = inBuffer ? nullptr : reinterpret_cast<const char*>(scene().vertices.data());
  glVertexPointer(3, GL_FLOAT, sizeof(Vertex), base);
  glColorPointer(4, GL_UNSIGNED_BYTE, sizeof(Vertex), base + offsetof(Vertex, color));
  measure(state, [indexed] {
    if (indexed)
      glDrawElements(GL_TRIANGLES, count, GL_UNSIGNED_SHORT, scene().indices.data());
    else
      glDrawArrays(GL_TRIANGLES, 0, count);
  });
}

void immediate(benchmark::State& state) {
  measure(state, [] {
    glBegin(GL_TRIANGLES);
    for (const Vertex& vertex : scene().vertices) {
      glColor4ubv(vertex.color);
      glVertex3fv(vertex.position);
    }
    glEnd();
  });
}

BENCHMARK(copy)->Name("vertices to the card/a copy of 20 times 3000");
BENCHMARK(immediate)->Name("vertices to the card/glBegin and glEnd");
BENCHMARK_CAPTURE(draw, arrays, false, false)->Name("vertices to the card/glDrawArrays");
BENCHMARK_CAPTURE(draw, elements, false, true)->Name("vertices to the card/glDrawElements");
BENCHMARK_CAPTURE(draw, arraysInBuffer, true, false)->Name("vertices to the card/glDrawArrays from a buffer object");
BENCHMARK_CAPTURE(draw, elementsInBuffer, true, true)->Name("vertices to the card/glDrawElements from a buffer object");

}  // namespace
