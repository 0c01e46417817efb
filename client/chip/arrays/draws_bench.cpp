// CPU cost of draws from arrays: writing the vertices to memory that the chip reads, compared with a memcpy of the same
// bytes.
#include <benchmark/benchmark.h>

#include <numeric>

#include "client/chip/buffers/drawing_context.h"
#include "client/chip/immediate/entries.h"
#include "client/dispatch/entry_points.h"
#include "client/dispatch/gl_routines.h"

namespace {

constexpr int count = 1200;

struct Vertex {
  GLfloat position[3], normal[3];
  GLubyte color[4];
  GLfloat coordinates[2];
};

enum Arrays { positions, several, odd };

// The state is validated beforehand, so that only the draw is measured.
struct Draws {
  explicit Draws(Arrays which) {
    for (int i = 0; i < count; ++i) vertices[i] = {{float(i), 1, 2}, {0, float(i), 1}, {1, 2, 3, 4}, {0, 1}};
    std::iota(indices.begin(), indices.end(), 0);
    VertexBuffer& buffer = context->chipContext.commands.vertices;
    buffer.begin = buffer.write = memory.data();
    buffer.end = memory.data() + memory.size();
    buffer.size = static_cast<std::uint32_t>(memory.size() * 4);
    glVertexPointer(which == odd ? 2 : 3, GL_FLOAT, sizeof(Vertex), vertices[0].position);
    glEnableClientState(GL_VERTEX_ARRAY);
    glColorPointer(4, GL_UNSIGNED_BYTE, sizeof(Vertex), vertices[0].color);
    if (which != positions) glEnableClientState(GL_COLOR_ARRAY);
    __TavikTCLPickVertexArrayProcs(context.get());
    context->chipContext.path.vertexFeed =
        context->chipContext.arrays.format == noVertexFormat ? FEED_STREAMS : FEED_INLINE;
    context->dirty.validateNeeded = 0;
  }
  void rewind() {
    CommandBuffer& commands = context->chipContext.commands;
    commands.write = commands.begin;
    commands.vertices.write = commands.vertices.begin;
  }
  DrawingContext context;
  std::vector<Vertex> vertices = std::vector<Vertex>(count);
  std::vector<GLushort> indices = std::vector<GLushort>(count);
  std::vector<std::uint32_t> memory = std::vector<std::uint32_t>(16384);
};

void copy(benchmark::State& state) {
  std::vector<GLfloat> from(3 * count, 1), to(3 * count);
  for (auto _ : state) {
    benchmark::DoNotOptimize(from.data());
    std::memcpy(to.data(), from.data(), 12 * count);
    benchmark::ClobberMemory();
  }
}

template <class Draw>
void measure(benchmark::State& state, Arrays which, Draw draw) {
  Draws draws(which);
  for (auto _ : state) {
    draws.rewind();
    draw(draws);
    benchmark::ClobberMemory();
  }
  const CommandBuffer& commands = draws.context->chipContext.commands;
  if (commands.write - commands.begin < 6) state.SkipWithError("nothing was drawn");
  state.SetItemsProcessed(state.iterations() * count);
}

void drawArrays(benchmark::State& state, Arrays which) {
  measure(state, which, [](Draws&) { __glim_TavikTCLDrawArrays(GL_TRIANGLES, 0, count); });
}
void drawElements(benchmark::State& state, Arrays which) {
  measure(state, which, [](Draws& draws) {
    __glim_TavikTCLDrawElements(GL_TRIANGLES, count, GL_UNSIGNED_SHORT, draws.indices.data());
  });
}

}  // namespace

BENCHMARK(copy)->Name("1200 vertices/a copy of their positions");
BENCHMARK_CAPTURE(drawArrays, positions, positions)->Name("1200 vertices/glDrawArrays, positions");
BENCHMARK_CAPTURE(drawArrays, several, several)->Name("1200 vertices/glDrawArrays, positions and colours");
BENCHMARK_CAPTURE(drawArrays, odd, odd)->Name("1200 vertices/glDrawArrays, in formats for streams");
BENCHMARK_CAPTURE(drawElements, positions, positions)->Name("1200 vertices/glDrawElements, positions");
BENCHMARK_CAPTURE(drawElements, several, several)->Name("1200 vertices/glDrawElements, positions and colours");
BENCHMARK_CAPTURE(drawElements, odd, odd)->Name("1200 vertices/glDrawElements, in formats for streams");
