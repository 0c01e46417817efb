// Pixels per second of a plain, a textured and a blended triangle, compared with memset of as many bytes.
#include <benchmark/benchmark.h>

#include <bit>
#include <cstring>

#include "platform/chip/chip.h"

namespace chip {
namespace {

using Words = std::vector<std::uint32_t>;
std::uint32_t word(float value) { return std::bit_cast<std::uint32_t>(value); }
constexpr std::uint32_t one(std::uint32_t address) { return address / 4; }
constexpr std::uint32_t width = 1024, height = 1024, textureAt = 0x800000;

void triangle(benchmark::State& state, bool textured, bool blended) {
  std::vector<std::byte> video(16 << 20);
  Chip chip({.videoMemory = video});
  const auto run = [&](const Words& words) { chip.execute(words); };
  run({one(0x2200), 254, 0x00078882, 0x00F00202, 0x00D10001, 0x016DA001, 0x016DA001, 0x00F02202, 0x00D10021, 0x016DA021,
       0x016DA021, one(0x22D0), 254 | 254 << 10 | 255 << 20});
  run({one(0x2184), 5, one(0x2180), 0x5555, one(0x2150), 0x21030003, one(0x21E0), 0xF688F688, one(0x20B4), 8});
  run({one(0x20B0), 0x400, one(0x221C), 0x10000, one(0x4278), 0x3AAAA, one(0x42C0), word(16777215.0f), one(0x4018),
       0x17});
  run({one(0x43D0), 0xFFFF, one(0x43E0), 1440 | 1440 << 13, one(0x43E4), (1439 + width) | (1439 + height) << 13});
  run({one(0x4E28), 0, one(0x4E38), width | 6 << 21 | 3 << 16, one(0x4E0C), 15});
  run({one(0x48C0), 0x50A80, one(0x46C0), 0x1C000000, one(0x49C0), 0x40889, one(0x47C0), 0x1000000, one(0x461C),
       0x400000});
  run({one(0x2090), textured ? 1u : 3u, one(0x2094), textured ? 4u : 0u});
  if (textured) {
    run({one(0x4300), 0x40004, one(0x4310), 0xD10000, one(0x4330), 8, one(0x4104), 1, one(0x4620), 0x8000, one(0x4600),
         8});
    run({one(0x4400), 0x1400, one(0x4480), 255 | 255 << 11, one(0x44C0), 0xA60C, one(0x4540), textureAt | 0xC});
  } else {
    run({one(0x4330), 0x4000});
  }
  if (blended) run({one(0x4E04), 0x27260007, one(0x4E08), 0x27260000});
  Words draw = {0xC0183500, 0x30034};
  for (const auto& [x, y] : {std::pair{0.0f, 0.0f}, {2.0f * width, 0.0f}, {0.0f, 2.0f * height}})
    for (const float value : {x, y, 0.0f, 1.0f, x / width, y / height, 0.5f, 0.5f}) draw.push_back(word(value));
  for (auto _ : state) run(draw);
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations()) * width * height);
}
void memsetOfThePixels(benchmark::State& state) {
  std::vector<std::byte> video(4 * width * height);
  int value = 0;
  for (auto _ : state) {
    std::memset(video.data(), ++value, video.size());
    benchmark::DoNotOptimize(video.data());
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations()) * width * height);
}
BENCHMARK(memsetOfThePixels)->Name("pixels/memset")->UseRealTime();
BENCHMARK_CAPTURE(triangle, plain, false, false)->Name("pixels/plain triangle")->UseRealTime();
BENCHMARK_CAPTURE(triangle, textured, true, false)->Name("pixels/textured triangle")->UseRealTime();
BENCHMARK_CAPTURE(triangle, blended, false, true)->Name("pixels/blended triangle")->UseRealTime();

}  // namespace
}  // namespace chip
