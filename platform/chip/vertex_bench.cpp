// Speed of vertex processing and triangle setup, compared with memcpy of the same vertices.
#include <benchmark/benchmark.h>

#include <bit>
#include <cstring>

#include "platform/chip/chip.h"

namespace chip {
namespace {

using Words = std::vector<std::uint32_t>;
constexpr std::uint32_t vertexCount = 60000, vertexDwords = 6, vertexBytes = vertexCount * vertexDwords * 4;
std::uint32_t word(float value) { return std::bit_cast<std::uint32_t>(value); }

// A mesh of small triangles with position, packed colour and texture coordinates, transformed by a 4 by 4 matrix.
struct Mesh {
  explicit Mesh(unsigned threads = 0) : video(8 << 20), chip({.videoMemory = video, .threads = threads}) {
    chip.drawPrimitives = [](BatchPointer batch) { benchmark::DoNotOptimize(batch.get()); };
    const auto dot = [](unsigned lane) { return 0x00000201u | 1u << (20 + lane); };
    Words words = {0x2200 / 4, 0, (4 * 6 - 1) << 16 | 0x8882};
    for (unsigned lane = 0; lane < 4; ++lane)
      words.insert(words.end(), {dot(lane), 0x00D10001, 0x00D10002 | lane << 5, 0x00D10002});
    words.insert(words.end(), {0x00F02202, 0x00D10021, 0x016DA021, 0x016DA021});
    words.insert(words.end(), {0x00F04202, 0x00D10041, 0x016DA041, 0x016DA041});
    words.insert(words.end(), {0x22D0 / 4, 5 << 20, 0x2200 / 4, 512, 0x000F8882});
    for (unsigned i = 0; i < 16; ++i) words.push_back(word(i % 5 == 0));
    words.insert(words.end(), {0x00050766, word(320), word(320), word(-240), word(240), word(0.5f), word(0.5f)});
    words.insert(words.end(), {0x20B0 / 4, 0x43F, 0x00030888, word(1), word(1), word(1), word(1)});
    words.insert(words.end(), {0x4278 / 4, 0x3AAAA, 0x42C0 / 4, word(16777215.0f), 0x2090 / 4, 3, 0x2094 / 4, 2});
    words.insert(words.end(), {0x00010854, 0x81040002, 0x00002201, 0x00010878, 0xF688FA88, 0xF688});
    words.insert(words.end(), {0xC0052F00, 3, 0x06010603, 0, 12, 0x0602, 16});
    for (std::uint32_t i = 0; i < vertexCount; ++i) {
      const float x = static_cast<float>(i / 2 % 300) / 150 - 1, y = static_cast<float>(i / 600 + i % 2) / 50 - 1;
      const std::uint32_t vertex[vertexDwords] = {word(x), word(y), 0, i, word(x), word(y)};
      std::memcpy(&video[i * sizeof vertex], vertex, sizeof vertex);
    }
    if (!chip.execute(words)) std::abort();
  }
  std::vector<std::byte> video;
  Chip chip;
};

void copy(benchmark::State& state) {
  std::vector<std::byte> from(vertexBytes), to(vertexBytes);
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), vertexBytes);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copy)->Name("vertices/memcpy");

void draw(benchmark::State& state, Words words) {
  Mesh mesh;
  for (auto _ : state)
    if (!mesh.chip.execute(words)) state.SkipWithError("refused");
}
BENCHMARK_CAPTURE(draw, points, Words{0x42B8 / 4, 4, 0xC0003400, vertexCount << 16 | 0x20})
    ->Name("vertices/through the vertex engine")
    ->UseRealTime();
BENCHMARK_CAPTURE(draw, culled, Words{0x42B8 / 4, 7, 0xC0003400, vertexCount << 16 | 0x26})
    ->Name("vertices/as a strip, all culled")
    ->UseRealTime();
BENCHMARK_CAPTURE(draw, strip, Words{0x42B8 / 4, 4, 0xC0003400, vertexCount << 16 | 0x26})
    ->Name("vertices/as a strip, set up")
    ->UseRealTime();

void latched(benchmark::State& state) {
  Mesh mesh;
  Words words = {0x2184 / 4, 0x405, 0x2180 / 4, 0x5555, 0x00010854, 0x01030003, 0x2203, 0x42B8 / 4, 7, 0x2084 / 4, 6};
  for (std::uint32_t i = 0; i < vertexCount; ++i)
    words.insert(words.end(),
                 {0x249C / 4, i, 0x000108E8, word(1), word(0), 0x00020928, word(0.5f), word(0.25f), word(0)});
  words.insert(words.end(), {0x24AC / 4, 0});
  for (auto _ : state)
    if (!mesh.chip.execute(words)) state.SkipWithError("refused");
}
BENCHMARK(latched)->Name("vertices/by register writes")->UseRealTime();

void small(benchmark::State& state) {
  Mesh mesh;
  Words words = {0x42B8 / 4, 4};
  for (int i = 0; i < 1000; ++i) words.insert(words.end(), {0xC0003400, 4 << 16 | 0x26});
  for (auto _ : state)
    if (!mesh.chip.execute(words)) state.SkipWithError("refused");
}
BENCHMARK(small)->Name("vertices/a thousand draws of four")->UseRealTime();

}  // namespace
}  // namespace chip
