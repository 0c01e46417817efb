// Time to parse and translate programs of 100 instructions, and to change programs and parameters, which applications
// do many times per frame.
#define GL_GLEXT_PROTOTYPES
#include <benchmark/benchmark.h>

#include "client/context/shaders/program_table.h"
#include "client/shaders/arb/program_context.h"
#include "client/shaders/arb/vertex_text.h"

namespace {

std::string hundred(const std::string& head, const std::string& instructions) {
  std::string text = head;
  for (int i = 0; i < 25; i++) text += instructions;
  return text + "END\n";
}

// For comparison: applications that load programs while they render must not miss a frame.
void millisecond(benchmark::State& state) {
  for (auto _ : state) state.SetIterationTime(0.001);
}
BENCHMARK(millisecond)->Name("text of 100 instructions/a millisecond")->UseManualTime()->Iterations(10);

void fragmentText(benchmark::State& state) {
  const ProgramContext context;
  const std::string text = hundred("!!ARBfp1.0\nTEMP a, b;\nPARAM p[] = { program.env[0..7] };\n",
                                   "MAD a.xyz, -b.wzyx, p[3], fragment.color;\nMUL_SAT b, a, 0.5;\n"
                                   "DP3 a.w, b, fragment.texcoord[1];\nRSQ a.x, a.w;\n");
  for (auto _ : state) {
    ParsedFragmentProgram parsed;
    __glParseFragmentProgram(text, context->fragmentPrograms.limits, context->limits, parsed);
    if (!parsed.valid) state.SkipWithError("refused");
    ILTokenStream stream{};
    translateFragmentProgram(context.get(), parsed, stream);
    benchmark::DoNotOptimize(stream.tokens);
    ilRelease(stream, context.get());
  }
}
BENCHMARK(fragmentText)->Name("text of 100 instructions/fragment program, to tokens");

void vertexText(benchmark::State& state) {
  const std::string text = hundred("!!ARBvp1.0\nTEMP a, b;\nPARAM p[] = { program.env[0..7] };\n",
                                   "MAD a.xyz, -b.wzyx, p[3], a;\nMUL b, a, b;\nDP3 a.w, b, p[1];\nRSQ a.x, a.w;\n");
  const ProgramContext context;
  for (auto _ : state) {
    const PPStreamBlock block = __glParseVertexProgramString(context.get(), text);
    if (block.empty()) state.SkipWithError("refused");
    benchmark::DoNotOptimize(block.data());
  }
}
BENCHMARK(vertexText)->Name("text of 100 instructions/vertex program, to words");

void bind(benchmark::State& state) {
  const ProgramContext context;
  const auto count = static_cast<GLuint>(state.range(0));
  for (GLuint name = 1; name <= count; name++) glBindProgramARB(GL_FRAGMENT_PROGRAM_ARB, name);
  GLuint name = 0;
  for (auto _ : state) glBindProgramARB(GL_FRAGMENT_PROGRAM_ARB, 1 + name++ % count);
}
BENCHMARK(bind)->Name("change of a program/binding one of")->Arg(2)->Arg(2000);

void environmentParameter(benchmark::State& state) {
  const ProgramContext context;
  float value[4] = {};
  for (auto _ : state) {
    value[0]++;
    glProgramEnvParameter4fvARB(GL_FRAGMENT_PROGRAM_ARB, 3, value);
  }
}
BENCHMARK(environmentParameter)->Name("change of a program/setting a parameter");

}  // namespace
