// The interpreter compared with the same arithmetic in C++. It should take at most twenty times as long.
#include <benchmark/benchmark.h>

#include <bit>
#include <cmath>

#include "client/context/swrast/il_machine.h"
#include "client/shaders/il/text.h"
#include "client/testing/test_context.h"

namespace {

// A vertex with one light: transform, normal, diffuse and specular term, fog, texture coordinates.
const char* const lighting =
    "vertex|dp4 pos0.x, v0, c0|dp4 pos0.y, v0, c1|dp4 pos0.z, v0, c2|dp4 pos0.w, v0, c3|"
    "dp3 r0.x, v1, c4|dp3 r0.y, v1, c5|dp3 r0.z, v1, c6|dp3 r1.w, r0, r0|rsq r1.w, r1|mul r0.xyz, r0, r1.wwww|"
    "dp3 r2.x, r0, c7|dp3 r2.y, r0, c8|mov r2.w, c9|max r2.xy, r2, c9.0|mul r3, r2.xxxx, c10|mad r3, r2.yyyy, c11, r3|"
    "add col0, r3, c12|mad fog0.x, v0.zzzz, c13.xxxx, c13.yyyy|mov t0, v2|end";

struct Inputs {
  float position[4] = {1, 2, 3, 1}, normal[4] = {0.5f, 0.5f, 0.7f, 0}, texture[4] = {0.1f, 0.2f, 0, 1};
  float c[14][4];
  Inputs() {
    for (int i = 0; i < 14; ++i)
      for (int k = 0; k < 4; ++k) c[i][k] = 0.1f * static_cast<float>(i + 1) + 0.01f * static_cast<float>(k);
  }
};
struct Outputs {
  float position[4], color[4], texture[4], fog;
};

[[gnu::noinline]] void writtenOut(const Inputs& in, Outputs& out) {
  const auto dot = [](const float* a, const float* b, int n) {
    double sum = 0;
    for (int i = 0; i < n; ++i) sum += static_cast<double>(a[i]) * b[i];
    return static_cast<float>(sum);
  };
  for (int i = 0; i < 4; ++i) out.position[i] = dot(in.position, in.c[i], 4);
  float normal[3];
  for (int i = 0; i < 3; ++i) normal[i] = dot(in.normal, in.c[4 + i], 3);
  const auto scale = static_cast<float>(1 / std::sqrt(static_cast<double>(dot(normal, normal, 3))));
  for (float& n : normal) n *= scale;
  const float diffuse = std::max(dot(normal, in.c[7], 3), 0.0f), specular = std::max(dot(normal, in.c[8], 3), 0.0f);
  for (int i = 0; i < 4; ++i) out.color[i] = diffuse * in.c[10][i] + specular * in.c[11][i] + in.c[12][i];
  out.fog = in.position[2] * in.c[13][0] + in.c[13][1];
  for (int i = 0; i < 4; ++i) out.texture[i] = in.texture[i];
}

void yardstick(benchmark::State& state) {
  Inputs in;
  Outputs out;
  for (auto _ : state) {
    writtenOut(in, out);
    benchmark::DoNotOptimize(out);
    benchmark::DoNotOptimize(in);
  }
}
BENCHMARK(yardstick)->Name("interpreter/lighting in C++");

void interpreter(benchmark::State& state) {
  TestContext context;
  ILVirtualMachine* machine;
  __glAllocateILVM(context.get(), &machine);
  const auto program = ilAssemble(lighting);
  __glBindILProgram(machine, program);
  const Inputs in;
  const auto word = [](float v) { return std::bit_cast<std::uint32_t>(v); };
  for (int i = 0; i < 14; ++i)
    __glSetILConstFloat(context.get(), machine, i, word(in.c[i][0]), word(in.c[i][1]), word(in.c[i][2]),
                        word(in.c[i][3]));
  for (int k = 0; k < 4; ++k) {
    machine->inputs.registers[0].word[k] = word(in.position[k]);
    machine->inputs.registers[1].word[k] = word(in.normal[k]);
    machine->inputs.registers[2].word[k] = word(in.texture[k]);
  }
  for (auto _ : state) __glRunILProgram(machine, -1, false);
  __glFreeILVM(context.get(), &machine);
}
BENCHMARK(interpreter)->Name("interpreter/the same as a program");

}  // namespace
