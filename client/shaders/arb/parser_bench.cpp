// From the text of a program with 100 instructions to what the chip's translator reads; and what programs cost that an
// application changes many times a frame.
#define GL_GLEXT_PROTOTYPES
#include <benchmark/benchmark.h>

#include "client/shaders/arb/program_context.h"
#include "client/shaders/arb/program_table.h"
#include "client/shaders/arb/text_parser.h"

namespace {

std::string hundred(const std::string& head, const std::string& instructions) {
  std::string text = head;
  for (int i = 0; i < 25; i++) text += instructions;
  return text + "END\n";
}

void fragmentText(benchmark::State& state) {
  const ProgramContext context;
  const std::string text = hundred("!!ARBfp1.0\nTEMP a, b;\nPARAM p[] = { program.env[0..7] };\n",
                                   "MAD a.xyz, -b.wzyx, p[3], fragment.color;\nMUL_SAT b, a, 0.5;\n"
                                   "DP3 a.w, b, fragment.texcoord[1];\nRSQ a.x, a.w;\n");
  for (auto _ : state) {
    ParsedFragmentProgram parsed;
    parseFragmentProgram(text, context->fragmentPrograms.limits, context->limits, parsed);
    if (!parsed.valid) state.SkipWithError("refused");
    ILTokenStream stream{};
    translateFragmentProgram(context.get(), parsed, stream);
    benchmark::DoNotOptimize(stream.tokens);
    ilRelease(stream, context.get());
  }
}
BENCHMARK(fragmentText);

void vertexText(benchmark::State& state) {
  const std::string text = hundred("!!ARBvp1.0\nTEMP a, b;\nPARAM p[] = { program.env[0..7] };\n",
                                   "MAD a.xyz, -b.wzyx, p[3], a;\nMUL b, a, b;\nDP3 a.w, b, p[1];\nRSQ a.x, a.w;\n");
  const PPLimits limits = {.envParameters = 256};
  for (auto _ : state) {
    PPStream stream;
    if (PPParserParse(text, limits, false, stream).code) state.SkipWithError("refused");
    benchmark::DoNotOptimize(PPStreamGetStream(stream));
  }
}
BENCHMARK(vertexText);

void environmentParameter(benchmark::State& state) {
  const ProgramContext context;
  float value[4] = {};
  for (auto _ : state) {
    value[0]++;
    glProgramEnvParameter4fvARB(GL_FRAGMENT_PROGRAM_ARB, 3, value);
  }
}
BENCHMARK(environmentParameter);

void bindingAmongTwoThousand(benchmark::State& state) {
  const ProgramContext context;
  for (GLuint name = 1; name <= 2000; name++) glBindProgramARB(GL_FRAGMENT_PROGRAM_ARB, name);
  GLuint name = 0;
  for (auto _ : state) glBindProgramARB(GL_FRAGMENT_PROGRAM_ARB, 1 + name++ % 2000);
}
BENCHMARK(bindingAmongTwoThousand);

}  // namespace
