// Linearising a program with branches and calls. The label shows the number of tokens before and after.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "client/shaders/fragment/flow/ilmp.h"
#include "client/shaders/il/text.h"

namespace {

std::vector<std::uint32_t> branches() {
  std::string text = "fragment|dcl#1ff t0|dcl#1ff t1|mov r0, t0|mov r1, t1|";
  for (int i = 0; i < 8; ++i)
    text += "ifc.gt r0.x, c0.x|mul r0, r0, c1|ifc.lt r1.y, c0.y|add r1.xy, r0, c2|else|call 1|endif|endif|";
  return ilAssemble(text + "mov out0, r1|endmain|func 1|mad r1, r1, r0, c3|ret|end");
}

void copy(benchmark::State& state) {
  const auto program = branches();
  std::vector<std::uint32_t> to(program.size());
  for (auto _ : state) {
    std::memcpy(to.data(), program.data(), program.size() * sizeof(std::uint32_t));
    benchmark::DoNotOptimize(to.data());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copy)->Name("straight code/copy the tokens");

void linearise(benchmark::State& state) {
  const auto program = branches();
  std::uint32_t count = 0;
  for (auto _ : state) std::free(MPLineariseILStream(program.data(), &count));
  state.SetLabel(std::to_string(program.size()) + " tokens, then " + std::to_string(count));
}
BENCHMARK(linearise)->Name("straight code/make it");

}  // namespace
