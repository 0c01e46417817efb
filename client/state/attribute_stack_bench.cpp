// Cost of glPushAttrib with glPopAttrib, compared with the copies that they have to make.
#include <GL/gl.h>
#include <benchmark/benchmark.h>

#include <memory>

#include "client/testing/test_context.h"

namespace {

struct Context : TestContext {
  Context() {
    __glEarlyInitContext(get());
    __glSoftResetContext(get());
  }
  ~Context() { __glDestroyContext(get()); }
};

void copyTwice(benchmark::State& state) {
  const auto a = std::make_unique<CurrentAttributes>(), b = std::make_unique<CurrentAttributes>();
  for (auto _ : state) {
    *a = *b;
    benchmark::ClobberMemory();
    *b = *a;
    benchmark::ClobberMemory();
  }
}

template <GLbitfield mask>
void pushAndPop(benchmark::State& state) {
  Context ctx;
  for (auto _ : state) {
    glPushAttrib(mask);
    glPopAttrib();
  }
}

}  // namespace

BENCHMARK(copyTwice)->Name("attribute stack/the current attributes copied twice");
BENCHMARK(pushAndPop<GL_ENABLE_BIT>)->Name("attribute stack/enables");
BENCHMARK(pushAndPop<GL_DEPTH_BUFFER_BIT>)->Name("attribute stack/depth");
BENCHMARK(pushAndPop<GL_ALL_ATTRIB_BITS>)->Name("attribute stack/everything");
