// Straight code from branches and calls. The label says how many tokens went in and came out.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>

#include "client/shaders/fragment/ilmp.h"
#include "client/shaders/il/text.h"

namespace {

void linearise(benchmark::State& state) {
  std::string text = "fragment|dcl#1ff t0|dcl#1ff t1|mov r0, t0|mov r1, t1|";
  for (int i = 0; i < 8; ++i)
    text += "ifc.gt r0.x, c0.x|mul r0, r0, c1|ifc.lt r1.y, c0.y|add r1.xy, r0, c2|else|call 1|endif|endif|";
  const auto program = ilAssemble(text + "mov out0, r1|endmain|func 1|mad r1, r1, r0, c3|ret|end");
  std::uint32_t count = 0;
  for (auto _ : state) std::free(MPLineariseILStream(program.data(), &count));
  state.SetLabel(std::to_string(program.size()) + " tokens, then " + std::to_string(count));
}
BENCHMARK(linearise)->Name("fragment program/make straight");

}  // namespace
