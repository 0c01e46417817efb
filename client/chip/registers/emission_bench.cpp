// Cost of emitting dirty register groups before a draw, compared with copying as many dwords as all groups have.
#include <benchmark/benchmark.h>

#include <cstring>

#include "client/chip/buffers/drawing_context.h"

namespace {

void emit(benchmark::State& state, std::uint32_t groups) {
  DrawingContext context;
  ChipContext& chip = context->chipContext;
  std::ptrdiff_t dwords = 0;
  for (auto _ : state) {
    chip.commands.write = chip.commands.begin;
    chip.pump.end = chip.pump.begin;
    chip.shadow.hwDirty = groups;
    __TavikUpdateHWState(context.get());
    dwords = chip.commands.write - chip.commands.begin;
    benchmark::ClobberMemory();
  }
  state.counters["dwords"] = static_cast<double>(dwords);
}

void copy(benchmark::State& state) {
  std::uint32_t words[192] = {}, buffer[192];
  for (auto _ : state) {
    benchmark::DoNotOptimize(words);
    std::memcpy(buffer, words, sizeof buffer);
    benchmark::DoNotOptimize(buffer);
  }
}

}  // namespace

BENCHMARK(copy)->Name("emission/a copy of 192 dwords");
BENCHMARK_CAPTURE(emit, none, 0)->Name("emission/nothing changed");
BENCHMARK_CAPTURE(emit, viewport, HW_VIEWPORT)->Name("emission/the viewport");
BENCHMARK_CAPTURE(emit, typical, HW_BLEND | HW_DEPTH_CONTROL | HW_CULL)
    ->Name("emission/blending, depth test and culling");
BENCHMARK_CAPTURE(emit, all, ~HW_PIXEL_ALL)->Name("emission/all groups");
