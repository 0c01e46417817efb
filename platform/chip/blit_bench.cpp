// Speed of the 2D engine and the packet decoder, compared with memcpy of as many bytes.
#include <benchmark/benchmark.h>

#include <cstring>

#include "platform/chip/chip.h"

namespace chip {
namespace {

using Words = std::vector<std::uint32_t>;
constexpr std::uint32_t width = 1024, height = 1024, bytes = width * height * 4;
// The surfaces `from` and `to` have a pitch of 4096 bytes and start at 0 and 4 MiB.
constexpr std::uint32_t from = 64 << 22, to = from | 4096, tiled = 3u << 30;

void copyMemory(benchmark::State& state) {
  std::vector<std::byte> source(bytes), target(bytes);
  for (auto _ : state) {
    std::memcpy(target.data(), source.data(), bytes);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copyMemory)->Name("blit/memcpy");

void run(benchmark::State& state, Words words) {
  std::vector<std::byte> video(16 << 20);
  Chip chip({.videoMemory = video});
  chip.execute(Words{0x16E8 / 4, 0x1FFF1FFF, 0x16CC / 4, 0xFFFFFFFF});
  for (auto _ : state)
    if (!chip.execute(words)) state.SkipWithError("refused");
}
BENCHMARK_CAPTURE(run, copy, Words{0xC0059B00, 0x52CC36F3, from, to, 0, 0, width << 16 | height})
    ->Name("blit/copy")
    ->UseRealTime();
BENCHMARK_CAPTURE(run, tile, Words{0xC0059B00, 0x52CC36F3, from, to | tiled, 0, 0, width << 16 | height})
    ->Name("blit/copy into tiles")
    ->UseRealTime();
BENCHMARK_CAPTURE(run, fill, Words{0xC0049A00, 0x00F036D2, from, 1, 0, width << 16 | height})
    ->Name("blit/fill")
    ->UseRealTime();

Words upload() {
  Words words = {0x142C / 4, from, 0x146C / 4, 0x54CC36FF, 0x1438 / 4, 0, 0x143C / 4, height << 16 | width};
  for (std::uint32_t left = width * height; left != 0; left -= 0x4000) {
    words.push_back(0x3FFF << 16 | 0x8000 | 0x17C0 / 4);
    words.resize(words.size() + 0x4000);
  }
  return words;
}
BENCHMARK_CAPTURE(run, upload, upload())->Name("blit/upload of host data")->UseRealTime();

}  // namespace
}  // namespace chip
