#include "client/swrast/color_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "client/context/entry/drawable.h"
#include "client/context/swrast/raster_procs.h"
#include "client/testing/test_context.h"

namespace {

struct Layout {
  const char* name;
  int bits[4];
  int bitsPerPixel;
  std::uint32_t masks[4];
  bool isFloat;
};

constexpr Layout layouts[] = {
    {"332", {3, 3, 2, 0}, 8, {0xE0, 0x1C, 0x3, 0}, false},
    {"565", {5, 6, 5, 0}, 16, {0xF800, 0x7E0, 0x1F, 0}, false},
    {"24", {8, 8, 8, 0}, 24, {0xFF0000, 0xFF00, 0xFF, 0}, false},
    {"32", {8, 8, 8, 8}, 32, {0xFF0000, 0xFF00, 0xFF, 0xFF000000}, false},
    {"32 without alpha", {8, 8, 8, 0}, 32, {0xFF0000, 0xFF00, 0xFF, 0}, false},
    {"64", {16, 16, 16, 16}, 64, {0xFFFF, 0xFFFF0000, 0xFFFF, 0xFFFF0000}, false},
    {"half", {16, 16, 16, 16}, 64, {}, true},
    {"float", {32, 32, 32, 32}, 128, {}, true},
};

constexpr int width = 72, height = 4;

// A context whose only draw buffer has 72 x 4 pixels, in ordinary memory.
struct Canvas {
  TestContext test;
  std::vector<std::uint8_t> memory;
  DrawBuf surface{};
  DrawablePrivate window{};
  GLDrawable drawable{};
  ColorBufferRecord& record = test->entry.buffers.front;

  explicit Canvas(const Layout& l) : memory(width * height * l.bitsPerPixel / 8) {
    __glInitRGB(test.get(), l.bits[0], l.bits[1], l.bits[2], l.bits[3], l.bitsPerPixel, l.masks[0], l.masks[1],
                l.masks[2], l.masks[3], l.isFloat, &record);
    surface.cpuAddress = memory.data();
    surface.bytesPerPixel = l.bitsPerPixel / 8;
    surface.pitchPixels = width;
    record.surface = &surface;
    drawable.self = &window;
    drawable.lock = nop;
    drawable.unlock = nop;
    test->entry.draw = &drawable;
    test->chip.colorAddress = [](ContextRecord*, DrawBuf* buffer, int x, int y) -> void* {
      return buffer->cpuAddress + (y * width + x) * buffer->bytesPerPixel;
    };
    test->procs.drawBufferRecord[0] = &record;
    test->attribs.colorBuffer.drawBuffers[0] = GL_FRONT;
    test->attribs.colorBuffer.colorMask = 0xF;
    test->vertex.transform.clipBox = {0, 0, width, height};
    pick();
  }
  void pick() {
    record.pick(test.get(), &record);
    __glGenericPickStoreProcs(test.get());
  }
  void store(int x, int y, float r, float g, float b, float a) {
    FragmentRecord fragment{};
    fragment.x = x, fragment.y = y;
    const float color[4] = {r, g, b, a};
    for (int c = 0; c < 4; ++c) fragment.outputColour[0][c] = color[c] * record.scale[c];
    test->procs.store(test.get(), &fragment);
  }
  std::array<float, 4> read(int x, int y) {
    std::array<float, 4> color;
    record.fetch(test.get(), &record, x, y, color.data());
    for (int c = 0; c < 4; ++c) color[c] *= record.inverseScale[c];
    return color;
  }
};

TEST(ColorBuffer, StoresAndReadsEveryFormat) {
  for (const Layout& layout : layouts) {
    Canvas canvas(layout);
    canvas.store(3, 2, 1, 0.5f, 0, 0.25f);
    const auto color = canvas.read(3, 2);
    const float step = layout.isFloat ? 0.001f : 1.0f / float((1 << std::min(layout.bits[2], 8)) - 1);
    EXPECT_NEAR(color[0], 1, step) << layout.name;
    EXPECT_NEAR(color[1], 0.5f, step) << layout.name;
    EXPECT_NEAR(color[2], 0, step) << layout.name;
    EXPECT_NEAR(color[3], layout.bits[3] ? 0.25f : 1, 0.01f) << layout.name;
    EXPECT_EQ(canvas.read(4, 2)[0], 0) << layout.name;
  }
}

TEST(ColorBuffer, MasksLogicAndDithering) {
  Canvas canvas(layouts[3]);
  const auto pixel = [&](int x) {
    std::uint32_t word;
    std::memcpy(&word, &canvas.memory[x * 4], 4);
    return word;
  };
  canvas.store(0, 0, 1, 1, 1, 1);
  canvas.test->attribs.colorBuffer.colorMask = 1;
  canvas.test->attribs.colorBuffer.logicOp = GL_XOR;
  canvas.test->procs.raster.unit[0] |= RASTER_LOGIC_OP;
  canvas.pick();
  canvas.store(0, 0, 1, 1, 1, 1);
  EXPECT_EQ(pixel(0), 0xFF00FFFFu);

  Canvas small(layouts[1]);
  small.test->procs.raster.unit[0] |= RASTER_DITHER;
  int brighter = 0;
  for (int y = 0; y < 4; ++y)
    for (int x = 0; x < 4; ++x) small.store(x, y, 10.5f / 31, 0, 0, 0), brighter += small.read(x, y)[0] > 10.4f / 31;
  EXPECT_EQ(brighter, 8);
}

TEST(ColorBuffer, ClearIsLimitedToClipBox) {
  for (const Layout& layout : layouts) {
    Canvas canvas(layout);
    ColorBufferAttribs& state = canvas.test->attribs.colorBuffer;
    state.clearColor[1] = state.clearColorUnclamped[1] = 1;
    canvas.test->vertex.transform.clipBox = {1, 1, 5, 3};
    canvas.record.clear(canvas.test.get(), &canvas.record);
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        EXPECT_EQ(canvas.read(x, y)[1], x >= 1 && x < 5 && y >= 1 && y < 3) << layout.name << x << ' ' << y;
  }
}

// Spans that replace whole 16-bit or 24-bit pixels have a faster path, which rounds ties to even.
TEST(Spans, StoreSamePixelsAsFragments) {
  for (const Layout& layout : {layouts[1], layouts[2], layouts[3]}) {
    for (const bool masked : {false, true}) {
      Canvas canvas(layout);
      canvas.test->attribs.colorBuffer.colorMask = masked ? 1 : 0xF;
      canvas.pick();
      float colors[width][4];
      for (int x = 0; x < width; ++x)
        for (int c = 0; c < 4; ++c) colors[x][c] = 10.25f + float(x);
      colors[2][0] = 12.5f;
      SpanRecord& span = canvas.test->soft.span;
      span.x = 1, span.y = 2, span.length = width - 2;
      span.drawColorArrays[0] = colors;
      canvas.record.storeSpan(canvas.test.get());
      const auto red = [&](int x) { return canvas.read(x, 2)[0] * canvas.record.scale[0]; };
      const bool fast = !masked && layout.bitsPerPixel < 32;
      EXPECT_EQ(red(0), 0) << layout.name;
      EXPECT_NEAR(red(2), 11, 0.01f) << layout.name;
      EXPECT_NEAR(red(3), fast ? 12 : 13, 0.01f) << layout.name << masked;
      EXPECT_NEAR(canvas.read(2, 2)[1] * canvas.record.scale[1], masked ? 0 : 11, 0.01f) << layout.name;
      EXPECT_EQ(red(width - 1), 0) << layout.name;
    }
  }
}

// Blending and masking a whole row gives the same pixels as fragment by fragment.
TEST(Spans, BlendSamePixelsAsFragments) {
  constexpr GLenum factors[] = {GL_ZERO,
                                GL_ONE,
                                GL_SRC_COLOR,
                                GL_ONE_MINUS_SRC_COLOR,
                                GL_SRC_ALPHA,
                                GL_ONE_MINUS_SRC_ALPHA,
                                GL_DST_ALPHA,
                                GL_ONE_MINUS_DST_ALPHA,
                                GL_DST_COLOR,
                                GL_ONE_MINUS_DST_COLOR,
                                GL_SRC_ALPHA_SATURATE,
                                GL_CONSTANT_COLOR,
                                GL_ONE_MINUS_CONSTANT_ALPHA};
  constexpr GLenum equations[] = {GL_FUNC_ADD, GL_FUNC_ADD, GL_MIN, GL_MAX, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT};
  std::mt19937 random(7);
  const auto any = [&random](const auto& values) { return values[random() % std::size(values)]; };
  for (int i = 0; i < 400; ++i) {
    Canvas rows(layouts[3 + i % 2]), ones(layouts[3 + i % 2]);
    for (std::uint8_t& byte : rows.memory) byte = static_cast<std::uint8_t>(random());
    ones.memory = rows.memory;
    float colors[width][4];
    for (auto& color : colors)
      for (float& channel : color) channel = static_cast<float>(random() % 2560) / 10;
    std::uint32_t mask[3];
    for (std::uint32_t& word : mask) word = static_cast<std::uint32_t>(random() | random());
    const bool stippled = random() % 2, blends = random() % 4;
    ColorBufferAttribs state = rows.test->attribs.colorBuffer;
    for (float& part : state.blendColor) part = static_cast<float>(random() % 9) / 8;
    state.blendSrcRGB = state.blendSrcAlpha = any(factors);
    state.blendDstRGB = state.blendDstAlpha = any(factors);
    state.blendEquationRGB = state.blendEquationAlpha = any(equations);
    if (random() % 2) state.blendSrcAlpha = any(factors), state.blendEquationAlpha = any(equations);
    if (random() % 2) state.colorMask = static_cast<std::uint8_t>(random() % 16);
    for (Canvas* canvas : {&rows, &ones}) {
      canvas->test.makeCurrent();
      canvas->test->attribs.colorBuffer = state;
      canvas->test->attribs.enables.flags.set(ENABLE_BLEND, blends);
      canvas->test->procs.raster.unit[0] = blends ? std::uint32_t{RASTER_BLEND} : 0;
      __glGenericPickBlendProcs(canvas->test.get());
      canvas->pick();
    }
    SpanRecord& span = rows.test->soft.span;
    const SpanArrays own = span;
    span.x = 1, span.y = 2, span.length = width - 3;
    span.drawColorArrays[0] = colors;
    span.maskWords = mask;
    (stippled ? rows.record.storeStippledSpan : rows.record.storeSpan)(rows.test.get());
    static_cast<SpanArrays&>(span) = own;
    for (int pixel = 0; pixel < width - 3; ++pixel) {
      if (stippled && !(mask[pixel / 32] << (pixel % 32) >> 31)) continue;
      FragmentRecord fragment{};
      fragment.x = 1 + pixel, fragment.y = 2;
      std::copy_n(colors[pixel], 4, fragment.outputColour[0]);
      ones.test->procs.store(ones.test.get(), &fragment);
    }
    ASSERT_EQ(rows.memory, ones.memory) << i << std::hex << ' ' << state.blendSrcRGB << ' ' << state.blendDstRGB << ' '
                                        << state.blendEquationRGB << ' ' << state.colorMaskBits();
  }
}

TEST(Fragments, TestsRunInOrderAndOnce) {
  Canvas canvas(layouts[3]);
  static std::string steps;
  steps.clear();
  StencilBufferRecord& stencil = canvas.test->entry.buffers.stencil;
  DepthBufferRecord& depth = canvas.test->entry.buffers.depth;
  stencil.test = [](ContextRecord*, StencilBufferRecord*, int x, int, int) {
    steps += 't';
    return x != 0 ? 1 : 0;
  };
  stencil.fail = [](ContextRecord*, StencilBufferRecord*, int, int, int) { steps += 'f'; };
  stencil.depthFail = [](ContextRecord*, StencilBufferRecord*, int, int, int) { steps += 'z'; };
  stencil.depthPass = [](ContextRecord*, StencilBufferRecord*, int, int, int) { steps += 'p'; };
  depth.test = [](ContextRecord*, DepthBufferRecord*, int x, int, std::uint32_t) {
    steps += 'd';
    return x != 1 ? 1 : 0;
  };
  canvas.test->procs.raster.unit[0] |= RASTER_STENCIL_TEST | RASTER_DEPTH_TEST;
  canvas.pick();
  for (int x = 0; x < 3; ++x) canvas.store(x, 0, 1, 1, 1, 1), steps += ' ';
  canvas.store(width, 0, 1, 1, 1, 1);
  EXPECT_EQ(steps, "tf tdz tdp ");
  EXPECT_EQ(canvas.read(1, 0)[0], 0);
  EXPECT_EQ(canvas.read(2, 0)[0], 1);
}

}  // namespace
