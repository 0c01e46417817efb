// Time to translate a vertex program of 100 instructions, compared with copying its tokens.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <memory>

#include "client/shaders/il/text.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex/optimizer.h"

namespace {

const std::vector<std::uint32_t>& program() {
  static const std::vector<std::uint32_t> tokens = [] {
    std::string text = "vertex|mmul pos0, v0, c0|";
    for (int i = 0; i < 24; ++i)
      text += "dp3 r0.x, v1, c4|mad r1, r0.xxxx, c5, r1|max r2, r1, c6|mul r1.xyz, r2, r0.xxxx|";
    return ilAssemble(text + "mov col0, r1|mov t0, v2|mov t1, v3|end");
  }();
  return tokens;
}

void yardstick(benchmark::State& state) {
  std::vector<std::uint32_t> copy(program().size());
  for (auto _ : state) {
    std::memcpy(copy.data(), program().data(), copy.size() * sizeof(std::uint32_t));
    benchmark::DoNotOptimize(copy.data());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(yardstick)->Name("vertex program/copy its tokens");

void translate(benchmark::State& state) {
  const auto compiled = std::make_unique<CompiledVertexProgram>();
  const VsTranslateHeader header = {.tokens = program().data(),
                                    .tokenCount = static_cast<std::uint32_t>(program().size())};
  for (auto _ : state)
    if (__TranslateILtoTavikVS(nullptr, &header, compiled.get())) state.SkipWithError("refused");
}
BENCHMARK(translate)->Name("vertex program/translate");

void optimize(benchmark::State& state) {
  const auto compiled = std::make_unique<CompiledVertexProgram>();
  const VsTranslateHeader header = {.tokens = program().data(),
                                    .tokenCount = static_cast<std::uint32_t>(program().size())};
  __TranslateILtoTavikVS(nullptr, &header, compiled.get());
  PvsOptimizerRecord* const record = PvsOptCreate([](std::size_t size) { return std::calloc(1, size); }, std::free);
  std::vector<PvsInstruction> output(512);
  std::uint32_t count;
  record->flags = 0x460;
  record->input = compiled->instructions;
  record->inputCount = compiled->instructionCount;
  record->output = output.data();
  record->outputCapacity = 512;
  record->outputCount = &count;
  for (auto _ : state)
    if (PvsOptimize(record)) state.SkipWithError("refused");
  PvsOptDestroy(record);
}
BENCHMARK(optimize)->Name("vertex program/optimise");

}  // namespace
