// Depth and stencil buffers of the software rasteriser, in ordinary memory.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "client/context/entry/drawable.h"
#include "client/context/swrast/raster_procs.h"
#include "client/swrast/depth_range.h"
#include "client/swrast/depth_tests.h"
#include "client/testing/test_context.h"

namespace {

constexpr int width = 80, height = 2;

// One word per pixel: depth in the lower bits, stencil in the top byte.
struct Words {
  TestContext test;
  std::vector<std::uint32_t> memory = std::vector<std::uint32_t>(width * height);
  DrawBuf surface{};
  DepthBufferRecord& depth = test->entry.buffers.depth;
  StencilBufferRecord& stencil = test->entry.buffers.stencil;

  explicit Words(int bits = 24) {
    __glInitDepth(test.get(), bits, &depth);
    __glInitStencil8(&stencil, test.get());
    surface.cpuAddress = reinterpret_cast<std::uint8_t*>(memory.data());
    surface.bytesPerPixel = 4;
    depth.surface = stencil.surface = &surface;
    test->chip.depthAddress = test->chip.stencilAddress = [](ContextRecord*, DrawBuf* buffer, int x, int y) -> void* {
      return buffer->cpuAddress + (y * width + x) * 4;
    };
    test->vertex.transform.clipBox = {1, 0, 3, 2};
  }
  ~Words() { stencil.release(&stencil, test.get()); }
};

TEST(DepthBuffer, ComparesAndWritesForEachFunction) {
  constexpr std::uint32_t stored = 0x80, other = 0xAB000000;
  const std::uint32_t depths[] = {stored - 1, stored, stored + 1};
  const char* passing[] = {"000", "100", "010", "110", "001", "101", "011", "111"};
  for (const int bits : {16, 24, 32}) {
    Words words(bits);
    const std::uint32_t kept = bits == 24 ? other : 0;
    for (int function = 0; function < 8; ++function)
      for (const bool writes : {true, false}) {
        words.depth.pick(words.test.get(), &words.depth, function + (writes ? 0 : 8) + (bits > 16 ? 16 : 0));
        for (int i = 0; i < 3; ++i) {
          words.memory[0] = kept | stored;
          const std::uint32_t z = depths[i] << depthShift(bits);
          const bool passes = passing[function][i] == '1';
          EXPECT_EQ(words.depth.test(words.test.get(), &words.depth, 0, 0, z), passes) << bits << ' ' << function;
          EXPECT_EQ(words.memory[0], kept | (passes && writes ? depths[i] : stored)) << bits << ' ' << function;
        }
      }
  }
}

TEST(DepthBuffer, CountsSamplesWhileAQueryRuns) {
  Words words;
  words.depth.pick(words.test.get(), &words.depth, GL_ALWAYS - GL_NEVER + 24);
  const auto draw = [&] { words.depth.test(words.test.get(), &words.depth, 0, 0, 0); };
  std::uint32_t& samples = words.test->objects.queries.sampleCounter;
  draw();
  EXPECT_EQ(samples, 0u);
  words.test->attribs.enables.flags.set(ENABLE_QUERY_ACTIVE, true);
  draw();
  EXPECT_EQ(samples, 1u);
  samples = ~0u;
  draw();
  EXPECT_EQ(samples, ~0u);
}

TEST(StencilBuffer, AppliesStencilOperations) {
  struct {
    GLenum operation;
    int value, result;
  } const cases[] = {{GL_KEEP, 0x50, 0x50},   {GL_ZERO, 0x50, 0x50},     {GL_REPLACE, 0x50, 0x5B},
                     {GL_INVERT, 0x50, 0x5F}, {GL_INCR, 0xFF, 0xFF},     {GL_INCR_WRAP, 0xFF, 0xF0},
                     {GL_DECR, 0x00, 0x00},   {GL_DECR_WRAP, 0x00, 0x0F}};
  Words words;
  StencilAttribs& state = words.test->attribs.stencil;
  state.writeMask[0] = 0x0F;
  state.ref[0] = 0xAB;
  for (const auto& c : cases) {
    state.fail[0] = c.operation;
    words.test->dirty.fragmentTestChanges = TEST_STENCIL_OPS_CHANGED;
    words.stencil.pick(words.test.get(), &words.stencil);
    words.memory[0] = std::uint32_t(c.value) << 24 | 0x123456;
    words.stencil.fail(words.test.get(), &words.stencil, 0, 0, 1);
    EXPECT_EQ(words.memory[0], std::uint32_t(c.result) << 24 | 0x123456) << std::hex << c.operation << ' ' << c.value;
  }
}

TEST(StencilBuffer, TestsFacesSeparately) {
  Words words;
  StencilAttribs& state = words.test->attribs.stencil;
  state.func[0] = state.func[1] = GL_EQUAL;
  state.ref[0] = 1, state.ref[1] = 3;
  state.valueMask[1] = 0x0F;
  words.stencil.pick(words.test.get(), &words.stencil);
  words.memory[0] = 0xF3000000;
  EXPECT_FALSE(words.stencil.test(words.test.get(), &words.stencil, 0, 0, 1));
  EXPECT_TRUE(words.stencil.test(words.test.get(), &words.stencil, 0, 0, 0));
}

// Span stages must give the same results for a row at once as pixel by pixel.
TEST(DepthAndStencil, RowsMatchSinglePixels) {
  constexpr GLenum operations[] = {GL_KEEP, GL_ZERO, GL_REPLACE, GL_INVERT, GL_INCR, GL_DECR_WRAP};
  std::mt19937 random(3);
  const auto any = [&random](const auto& values) { return values[random() % std::size(values)]; };
  for (int i = 0; i < 400; ++i) {
    Words words;
    std::vector<std::uint32_t> before(words.memory.size());
    for (std::uint32_t& word : before) word = static_cast<std::uint32_t>(random() % 4 << 24 | random() % 1000 * 16000);
    StencilAttribs& state = words.test->attribs.stencil;
    for (int side = 0; side < 2; ++side) {
      state.func[side] = static_cast<GLenum>(GL_NEVER + random() % 8);
      state.ref[side] = static_cast<GLint>(random() % 4);
      state.fail[side] = any(operations), state.depthFail[side] = any(operations);
      state.depthPass[side] = any(operations);
      if (random() % 2) state.writeMask[side] = static_cast<GLint>(random() % 4);
    }
    words.stencil.pick(words.test.get(), &words.stencil);
    words.depth.pick(words.test.get(), &words.depth, static_cast<int>(16 + random() % 16));
    SpanRecord& span = words.test->soft.span;
    const SpanArrays own = span;
    std::uint32_t mask[3], given[3];
    for (std::uint32_t& word : given) word = static_cast<std::uint32_t>(random() | random());
    span.maskWords = mask;
    span.x = 1, span.y = 1, span.length = static_cast<int>(1 + random() % (width - 2));
    span.facing = random() % 2;
    // Some rows exceed the depth range.
    span.zStart = wideDepth(random()) - wideDepth(random() % 4 ? 0 : 1e9) + random() % 1000;
    span.zXStep = depthStep(random() % 80000000 - 4e7) + random() % 1000;
    const bool stippled = random() % 2;
    const StageProc stages[][2] = {{__glStencilTestSpan, __glStencilTestStippledSpan},
                                   {__glDepthTestSpan, __glDepthTestStippledSpan},
                                   {__glDepthTestStencilSpan, __glDepthTestStencilStippledSpan},
                                   {__glDepthPassSpan, __glDepthPassStippledSpan}};
    for (const auto& stage : stages) {
      std::vector<std::uint32_t> results[2];
      for (const bool plain : {true, false}) {
        words.surface.multisampled = !plain;  // multisampled pixels are accessed one by one
        words.memory = before;
        words.surface.cpuAddress = reinterpret_cast<std::uint8_t*>(words.memory.data());
        std::ranges::copy(given, mask);
        span.done = 0;
        const std::uint32_t answer = stage[stippled](words.test.get());
        results[plain] = words.memory;
        results[plain].insert(results[plain].end(), {answer, span.done});
        for (int pixel = 0; pixel < span.length; ++pixel)
          if (answer || stippled) results[plain].push_back(mask[pixel / 32] << (pixel % 32) >> 31);
      }
      ASSERT_EQ(results[0], results[1]) << i << ' ' << &stage - stages << ' ' << stippled;
    }
    static_cast<SpanArrays&>(span) = own;
  }
}

// If the window also owns the pixels after a row, whole vectors are written.
TEST(DepthBuffer, RowsKeepFollowingPixels) {
  std::mt19937 random(4);
  Words words;
  for (int i = 0; i < 400; ++i) {
    words.depth.pick(words.test.get(), &words.depth, static_cast<int>(16 + random() % 16));
    std::vector<std::uint32_t> before(words.memory.size()), exact;
    for (std::uint32_t& word : before) word = static_cast<std::uint32_t>(random());
    const auto count = static_cast<std::int32_t>(1 + random() % 32);
    const std::int64_t z = wideDepth(random() % 0x80000000), step = depthStep(random() % 0x1000000) + random() % 1000;
    std::uint32_t passed = 0;
    for (const int more : {0, 1, 3, 40}) {
      words.memory = before;
      DepthRow row = {reinterpret_cast<std::uint8_t*>(words.memory.data()), z, count, count + more, ~0u};
      words.depth.testRows(&words.depth, &row, 1, step);
      if (!more) exact = words.memory, passed = row.mask;
      ASSERT_EQ(words.memory, exact) << i << ' ' << count << ' ' << more;
      ASSERT_EQ(row.mask, passed) << i << ' ' << count << ' ' << more;
    }
  }
}

TEST(DepthAndStencil, ClearIsLimitedToClipBox) {
  Words words;
  words.test->attribs.depth.clear = 0.5;
  words.test->attribs.stencil.clear = 0x17;
  words.depth.clear(words.test.get(), &words.depth);
  words.stencil.clear(words.test.get(), &words.stencil);
  for (int i = 0; i < width * height; ++i)
    EXPECT_EQ(words.memory[i], i % width == 1 || i % width == 2 ? 0x177FFFFFu : 0u) << i;
}

}  // namespace
