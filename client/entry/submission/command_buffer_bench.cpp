// Cost of emitting packets, compared with a copy of the same bytes.
#include <benchmark/benchmark.h>

#include <cstring>

#include "client/context/chip/packets.h"
#include "client/testing/test_context.h"

namespace {

constexpr std::uint32_t packets = 1600, values = 8, dwords = packets * (values + 1);

void copy(benchmark::State& state) {
  TestContext test;
  const std::vector<std::uint32_t> source(dwords, 1);
  for (auto _ : state) {
    std::memcpy(test->chipContext.commands.begin, source.data(), dwords * 4);
    benchmark::ClobberMemory();
  }
}

void write(benchmark::State& state) {
  TestContext test;
  CommandBuffer& commands = test->chipContext.commands;
  const std::vector<std::uint32_t> registers(packets * values, 1);
  for (auto _ : state) {
    commands.write = commands.begin;
    for (std::uint32_t i = 0; i < packets; i++) {
      PacketWriter out(test.get(), values + 1);
      if (!out) return state.SkipWithError("there is no room");
      out.regs(0x4E00, &registers[i * values], values);
    }
    benchmark::ClobberMemory();
  }
}

}  // namespace

BENCHMARK(copy)->Name("commands/a copy of 56 KB");
BENCHMARK(write)->Name("commands/the same as packets of 8 registers");
