// Cost of the dispatch of a GL call.
#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include "client/testing/test_context.h"

namespace {

void empty(GLfloat, GLfloat, GLfloat) {}

void measure(benchmark::State& state, void (*function)(GLfloat, GLfloat, GLfloat)) {
  TestContext test;
  test->dispatch.immediateDispatch.Color3f = empty;
  benchmark::DoNotOptimize(function);
  for (auto _ : state) function(0, 0, 0);
}

void emptyCall(benchmark::State& state) { measure(state, empty); }
BENCHMARK(emptyCall)->Name("a GL call/an empty indirect call");

void throughLibrary(benchmark::State& state) { measure(state, glColor3f); }
BENCHMARK(throughLibrary)->Name("a GL call/through the GL library");

void throughDriver(benchmark::State& state) {
  void* driver = dlopen("mirvo_dri.so", RTLD_LAZY);
  measure(state, reinterpret_cast<void (*)(GLfloat, GLfloat, GLfloat)>(dlsym(driver, "glColor3f")));
}
BENCHMARK(throughDriver)->Name("a GL call/through the driver's own entry point");

}  // namespace
