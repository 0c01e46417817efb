// Copies between two surfaces with the imaging subset's operations, in one pass or many: the chip's result is compared
// with GL's own formulas.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "client/chip/buffers/drawing_context.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/entry/vmm_surface.h"
#include "client/shaders/fragment/driver_programs/imaging_back_end.h"

namespace {

using Pixel = std::array<float, 4>;

struct Picture {
  int width, height;  // rows are stored bottom-up
  std::vector<Pixel> pixels{std::size_t(width * height)};
  Pixel& at(int x, int y) { return pixels[std::size_t(y * width + x)]; }
  const Pixel& clamped(int x, int y) const {
    return pixels[std::size_t(std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1))];
  }
};

constexpr std::uint32_t sourceAddress = 0x300000, targetAddress = 0x340000;
constexpr int surfaceWidth = 64, surfaceHeight = 48;

struct Case {
  const char* what;
  std::uint32_t operations;
  GLenum tables[3];
  GLenum filter;
  int width, height;
  GLenum border = GL_REDUCE;
  bool separable = false;
  int passes = 0;  // 0: depends on the chip
  int zoom = 1;
};

int channelsOf(GLenum format) {
  return format == GL_RGBA ? 4 : format == GL_RGB ? 3 : format == GL_LUMINANCE_ALPHA ? 2 : 1;
}

// Calls value(channel, index) for each channel that a table or filter with this format has; the others stay unchanged.
template <class Value>
void forChannels(GLenum format, Value value) {
  for (int c = 0; c < 4; ++c) {
    const bool alpha = c == 3;
    if (alpha ? format == GL_RGB || format == GL_LUMINANCE : format == GL_ALPHA) continue;
    const int last = channelsOf(format) - 1;
    value(c, format == GL_RGBA || format == GL_RGB ? c : alpha ? last : 0);
  }
}

// Neighbouring entries are similar, as the chip does not round like GL when it selects one.
std::vector<float> curves(int channels, std::mt19937& random) {
  std::vector<float> table(std::size_t(256 * channels));
  for (int c = 0; c < channels; ++c) {
    const float bend = std::uniform_real_distribution<float>(0.8f, 1.4f)(random);
    const bool falls = random() % 2;
    for (int i = 0; i < 256; ++i) {
      const float value = std::pow(float(i) / 255, bend);
      table[std::size_t(i * channels + c)] = falls ? 1 - value : value;
    }
  }
  return table;
}

class Transfers : public DrawingContext {
 public:
  explicit Transfers(std::uint32_t deviceId) : DrawingContext(deviceId) {
    current = this;
    color.windowSized = true;
    drawable.yInverted = context->entry.yInverted = true;
    ContextImports& imports = context->imports;
    imports.allocSurface = [](ContextRecord*, GLDrawable*, int, const VmmSurfaceRequest* request,
                              VmmSurfaceRecord* record) {
      const std::uint32_t address = std::exchange(current->next, current->next + ((request->size + 4095) & ~4095u));
      auto* memory = current->chip.memory.at(address, request->size);
      *record = {memory, address, 1, request->size, reinterpret_cast<VmmSurface*>(memory)};
      return 0;
    };
    imports.mapVmmSurface = [](ContextRecord*, GLDrawable*, VmmSurface* surface, void** address) {
      *address = surface;
      return 0;
    };
    imports.unmapVmmSurface = [](ContextRecord*, GLDrawable*, VmmSurface*) { return 0; };
    imports.freeSurface = [](ContextRecord*, GLDrawable*, VmmSurface*, const VmmFreeOptions*) { return 0; };
    imports.waitForTimestamp = [](ContextRecord*) { return 1; };
    context->chip.beforeSubmit = [](ContextRecord*) { current->run(); };
    context->chipContext.commands.submissionEnabled = false;
    context->vertex.transform.color = &matrix;
    context->pixel.imagingShaders = true;
    chip.writeRegister(0x16E8, 0x1FFF1FFF);
    __TavikPixelMapAllocate(get());
  }
  ~Transfers() {
    __glFreeZOXImagingState(get());
    for (ColorTableRecord& table : context->pixel.colorTable) __TavikColorTableDestroy(get(), &table);
  }

  void choose(const Case& c, std::mt19937& random) {
    PixelState& pixel = context->pixel;
    const auto number = [&random](float low, float high) {
      return std::uniform_real_distribution<float>(low, high)(random);
    };
    pixel.imagingOperations = c.operations;
    PixelModeAttribs& modes = context->attribs.pixel;
    for (auto* scale : {modes.scale, modes.postConvolutionScale, modes.postColorMatrixScale})
      for (int i = 0; i < 4; ++i) scale[i] = number(0.6f, 1.2f);
    for (auto* bias : {modes.bias, modes.postConvolutionBias, modes.postColorMatrixBias})
      for (int i = 0; i < 4; ++i) bias[i] = number(-0.1f, 0.1f);
    matrix.matrix.type = MATRIX_IDENTITY + 1;
    for (float& m : matrix.matrix.m) m = number(-0.2f, 0.5f);
    for (int i = 0; i < 4; ++i) {
      maps[i] = curves(1, random);
      pixel.maps[GL_PIXEL_MAP_R_TO_R - GL_PIXEL_MAP_I_TO_I + i] = {256, {maps[i].data()}};
    }
    __TavikUpdatePixelMap(get());
    for (int i = 0; i < 3; ++i) {
      ColorTableRecord& table = pixel.colorTable[i];
      table.baseFormat = c.tables[i];
      table.width = c.tables[i] ? 256 : 0;
      tables[i] = curves(c.tables[i] ? channelsOf(c.tables[i]) : 1, random);
      table.table = tables[i].data();
      table.needsUpload = true;
    }
    __TavikUpdatePixelState(get());
    markImagingShaders(get());
    weights.resize(4 * 121);
    const float share = 1.0f / float(std::max(c.separable ? std::max(c.width, c.height) : c.width * c.height, 1));
    for (float& weight : weights) weight = number(-0.5f, 2.5f) * share;
    ConvolutionFilterRecord& filter = pixel.convolution[c.separable ? 2 : 1];
    filter.filter = weights.data();
    filter.width = c.width;
    filter.height = c.height;
    filter.baseFormat = c.filter;
    filter.borderMode = c.border;
    pixel.convolution2DFilter = c.filter ? &filter : nullptr;
  }

  // Rows are stored top-down in both surfaces. The image fills the source, so that its edges are the texture's.
  int copy(const Picture& from, int toX, int toY, int zoom) {
    BltSurface source = surfaceAt(sourceAddress, from.width, from.height), target = surfaceAt(targetAddress);
    for (int y = 0; y < from.height; ++y)
      for (int x = 0; x < from.width; ++x) {
        const Pixel& p = from.clamped(x, y);
        std::uint8_t bytes[4];
        for (int c = 0; c < 4; ++c) bytes[c == 3 ? 3 : 2 - c] = std::uint8_t(std::lround(p[std::size_t(c)] * 255));
        chip.memory.write(place(source, x, y), bytes, 4);
      }
    source.rectangle = {0, 0, from.width, from.height};
    target.rectangle = {toX, surfaceHeight - toY - zoom * from.height, toX + zoom * from.width, surfaceHeight - toY};
    BlitRequest request{.source = &source, .destination = &target, .flags = BLIT_UPRIGHT | BLIT_NO_CLIP};
    const int drawn = __TavikImaging_HWBltFunc(get(), IMAGING_PLAIN_OUTPUT, &request);
    run();
    return drawn;
  }
  Pixel result(int x, int y) {
    std::uint8_t bytes[4];
    chip.memory.read(place(surfaceAt(targetAddress), x, y), bytes, 4);
    return {float(bytes[2]) / 255, float(bytes[1]) / 255, float(bytes[0]) / 255, float(bytes[3]) / 255};
  }

  Picture expected(const Case& c, const Picture& from) const {
    const PixelModeAttribs& modes = context->attribs.pixel;
    Picture now = from;
    const auto scaleBias = [&now](const float* scale, const float* bias) {
      for (Pixel& p : now.pixels)
        for (std::size_t i = 0; i < 4; ++i) p[i] = p[i] * scale[i] + bias[i];
    };
    const auto entry = [](float value) { return std::size_t(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f); };
    const auto lookUp = [&](int table) {
      const GLenum format = c.tables[table];
      for (Pixel& p : now.pixels)
        forChannels(format, [&](int channel, int number) {
          float& value = p[std::size_t(channel)];
          value = tables[table][entry(value) * std::size_t(channelsOf(format)) + std::size_t(number)];
        });
    };
    if (c.operations & IMAGING_SCALE_BIAS) scaleBias(modes.scale, modes.bias);
    if (c.operations & IMAGING_MAP_COLOR)
      for (Pixel& p : now.pixels)
        for (std::size_t i = 0; i < 4; ++i) p[i] = maps[i][entry(p[i])];
    if (c.operations & IMAGING_COLOR_TABLE) lookUp(0);
    if (c.operations & IMAGING_CONVOLUTION) now = convolve(c, now);
    if (c.operations & IMAGING_POST_CONVOLUTION_SCALE_BIAS)
      scaleBias(modes.postConvolutionScale, modes.postConvolutionBias);
    if (c.operations & IMAGING_POST_CONVOLUTION_COLOR_TABLE) lookUp(1);
    if (c.operations & IMAGING_COLOR_MATRIX)
      for (Pixel& p : now.pixels) {
        const Pixel old = p;
        for (std::size_t row = 0; row < 4; ++row) {
          p[row] = 0;
          for (std::size_t i = 0; i < 4; ++i) p[row] += matrix.matrix.m[4 * i + row] * old[i];
        }
      }
    if (c.operations & IMAGING_POST_COLOR_MATRIX_SCALE_BIAS)
      scaleBias(modes.postColorMatrixScale, modes.postColorMatrixBias);
    if (c.operations & IMAGING_POST_COLOR_MATRIX_COLOR_TABLE) lookUp(2);
    return now;
  }

 private:
  Picture convolve(const Case& c, const Picture& from) const {
    const bool reduce = c.border == GL_REDUCE;
    Picture to{reduce ? from.width - c.width + 1 : from.width, reduce ? from.height - c.height + 1 : from.height};
    const int left = reduce ? 0 : c.width / 2, low = reduce ? 0 : c.height / 2, n = channelsOf(c.filter);
    for (int y = 0; y < to.height; ++y)
      for (int x = 0; x < to.width; ++x) {
        Pixel& p = to.at(x, y) = from.clamped(x, y);
        forChannels(c.filter, [&](int channel, int number) {
          float sum = 0;
          for (int j = 0; j < c.height; ++j)
            for (int i = 0; i < c.width; ++i) {
              const float weight =
                  c.separable ? weights[std::size_t(i * n + number)] * weights[std::size_t((c.width + j) * n + number)]
                              : weights[std::size_t((j * c.width + i) * n + number)];
              sum += weight * from.clamped(x + i - left, y + j - low)[std::size_t(channel)];
            }
          p[std::size_t(channel)] = sum;
        });
      }
    return to;
  }

  static BltSurface surfaceAt(std::uint32_t address, int width = surfaceWidth, int height = surfaceHeight) {
    static constexpr MemoryMappingParams unmapped{};
    BltSurface surface{.width = width, .height = height, .pitch = 4 * surfaceWidth};
    surface.pitchPixels = surfaceWidth;
    surface.format = FORMAT_8888;
    surface.chipAddress = address;
    surface.glFormat = GL_BGRA;
    surface.glType = GL_UNSIGNED_BYTE;
    surface.mapping = &unmapped;
    return surface;
  }
  static std::uint32_t place(const BltSurface& surface, int x, int y) {
    return surface.chipAddress + 4 * std::uint32_t((surface.height - 1 - y) * surfaceWidth + x);
  }

  static inline Transfers* current;
  std::uint32_t next = 0x500000;
  TransformRecord matrix{};
  std::vector<float> maps[4], tables[3], weights;
};

constexpr std::uint32_t everything = IMAGING_SCALE_BIAS | IMAGING_MAP_COLOR | IMAGING_COLOR_TABLE |
                                     IMAGING_CONVOLUTION | IMAGING_POST_CONVOLUTION_SCALE_BIAS |
                                     IMAGING_POST_CONVOLUTION_COLOR_TABLE | IMAGING_COLOR_MATRIX |
                                     IMAGING_POST_COLOR_MATRIX_SCALE_BIAS | IMAGING_POST_COLOR_MATRIX_COLOR_TABLE;

const Case cases[] = {
    {"colour matrix", IMAGING_COLOR_MATRIX | IMAGING_POST_COLOR_MATRIX_SCALE_BIAS},
    {"scales", IMAGING_SCALE_BIAS | IMAGING_POST_COLOR_MATRIX_SCALE_BIAS},
    {"table", IMAGING_COLOR_TABLE, {GL_RGBA}},
    {"maps and tables",
     IMAGING_MAP_COLOR | IMAGING_COLOR_TABLE | IMAGING_POST_CONVOLUTION_COLOR_TABLE |
         IMAGING_POST_COLOR_MATRIX_COLOR_TABLE,
     {GL_LUMINANCE, GL_ALPHA, GL_INTENSITY}},
    {"3 by 3", IMAGING_CONVOLUTION | IMAGING_POST_CONVOLUTION_SCALE_BIAS, {}, GL_RGB, 3, 3},
    {"3 by 2 with a border", IMAGING_CONVOLUTION, {}, GL_LUMINANCE, 3, 2, GL_REPLICATE_BORDER},
    {"4 by 3, all channels", IMAGING_CONVOLUTION | IMAGING_SCALE_BIAS, {}, GL_RGBA, 4, 3, GL_REPLICATE_BORDER},
    {"5 by 5", IMAGING_CONVOLUTION, {}, GL_RGBA, 5, 5},
    {"7 by 5 with a border", IMAGING_CONVOLUTION, {}, GL_ALPHA, 7, 5, GL_REPLICATE_BORDER, false, 3},
    {"9 by 9, separable", IMAGING_CONVOLUTION, {}, GL_LUMINANCE_ALPHA, 9, 9, GL_REDUCE, true, 6},
    {"everything", everything, {GL_RGB, GL_RGBA, GL_LUMINANCE_ALPHA}, GL_INTENSITY, 3, 3},
    {"3 by 4, enlarged", IMAGING_CONVOLUTION, {}, GL_RGBA, 3, 4, GL_REDUCE, false, 0, 2},
    {"6 by 6 with a border, enlarged",
     IMAGING_CONVOLUTION | IMAGING_COLOR_MATRIX,
     {},
     GL_RGBA,
     6,
     6,
     GL_REPLICATE_BORDER,
     false,
     3,
     2},
};

class ImagingTransfers : public testing::TestWithParam<std::uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Chips, ImagingTransfers, testing::Values(0x4E44, 0x4A49, 0x7100));

TEST_P(ImagingTransfers, MatchGLsFormulas) {
  std::mt19937 random(7);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    Transfers transfers(GetParam());
    transfers.choose(c, random);
    Picture picture{23, 17};
    for (Pixel& p : picture.pixels)
      for (float& channel : p) channel = float(random() % 256) / 255;
    ASSERT_TRUE(__glCheckForARBImagingOperations(transfers.get(), GL_RGBA));
    EXPECT_TRUE(!c.passes || currentImagingShader(transfers.get())->passCount == c.passes);
    ASSERT_TRUE(transfers.copy(picture, 9, 11, c.zoom));
    Picture expected = transfers.expected(c, picture);
    int wrong = 0;
    const int width = c.zoom * expected.width, height = c.zoom * expected.height;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        for (std::size_t i = 0; i < 4; ++i) {
          const float want = std::clamp(expected.at(x / c.zoom, y / c.zoom)[i], 0.0f, 1.0f),
                      got = transfers.result(9 + x, 11 + y)[i];
          if (std::abs(want - got) < 0.02f) continue;
          if (++wrong < 5) ADD_FAILURE() << x << ", " << y << ", " << i << ": " << got << " and not " << want;
        }
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(transfers.result(8, 11)[0] + transfers.result(9, 10)[0] + transfers.result(9 + width, 11)[0], 0);
  }
}

}  // namespace
