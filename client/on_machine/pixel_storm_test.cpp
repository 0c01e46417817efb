// Pixel calls of chance with the imaging subset on. The sanitizers are the judges. PIXEL_STORM=SEED,CALLS runs another
// or a longer one.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>
#include <vector>

#include "client/on_machine/program.h"

namespace {

struct Storm {
  std::mt19937 chance;

  int below(int limit) { return int(chance() % unsigned(limit)); }
  template <class Value, std::size_t count>
  Value one(const Value (&values)[count]) {
    return values[below(int(count))];
  }

  struct Format {
    GLenum format;
    int components;
  };
  static constexpr Format formats[] = {{GL_RGBA, 4},
                                       {GL_BGRA, 4},
                                       {GL_RGB, 3},
                                       {GL_BGR, 3},
                                       {GL_ABGR_EXT, 4},
                                       {GL_LUMINANCE, 1},
                                       {GL_LUMINANCE_ALPHA, 2},
                                       {GL_RED, 1},
                                       {GL_ALPHA, 1},
                                       {GL_COLOR_INDEX, 1},
                                       {GL_STENCIL_INDEX, 1},
                                       {GL_DEPTH_COMPONENT, 1}};
  struct Type {
    GLenum type;
    int bytes;
    bool packed;
  };
  static constexpr Type types[] = {{GL_UNSIGNED_BYTE, 1},
                                   {GL_BYTE, 1},
                                   {GL_UNSIGNED_SHORT, 2},
                                   {GL_SHORT, 2},
                                   {GL_UNSIGNED_INT, 4},
                                   {GL_INT, 4},
                                   {GL_FLOAT, 4},
                                   {GL_BITMAP, 1},
                                   {GL_UNSIGNED_BYTE_3_3_2, 1, true},
                                   {GL_UNSIGNED_SHORT_5_6_5, 2, true},
                                   {GL_UNSIGNED_SHORT_4_4_4_4, 2, true},
                                   {GL_UNSIGNED_SHORT_5_5_5_1, 2, true},
                                   {GL_UNSIGNED_INT_8_8_8_8, 4, true},
                                   {GL_UNSIGNED_INT_2_10_10_10_REV, 4, true}};

  std::vector<unsigned char> image = std::vector<unsigned char>(200 * 100 * 16);
  int alignment = 4;

  void changeState() {
    static constexpr float zooms[] = {1, 1, 1, -1, 2, -2, .5f, -.5f, .3f, 1.01f, -1.3f, 7.5f, .01f, 0, -40};
    glPixelZoom(one(zooms), one(zooms));
    glWindowPos2i(below(256), below(256));
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1 << below(4));
    glPixelStorei(GL_PACK_ALIGNMENT, alignment = 1 << below(4));
    glPixelStorei(GL_UNPACK_SKIP_PIXELS, below(4) ? 0 : below(9));
    glPixelStorei(GL_UNPACK_SWAP_BYTES, !below(5));
    if (!below(4)) glPixelTransferi(GL_MAP_COLOR, below(2));
    if (!below(4)) glPixelTransferf(GL_RED_SCALE, float(below(3)) * .5f + .5f);
    static constexpr GLenum tests[] = {GL_SCISSOR_TEST, GL_DEPTH_TEST, GL_STENCIL_TEST,   GL_BLEND,
                                       GL_ALPHA_TEST,   GL_FOG,        GL_COLOR_LOGIC_OP, GL_TEXTURE_2D};
    if (!below(3)) (below(3) ? glDisable : glEnable)(one(tests));
    glScissor(below(100), below(100), below(200), below(200));
  }

  void changeImaging() {
    static constexpr GLenum stages[] = {GL_CONVOLUTION_2D,
                                        GL_SEPARABLE_2D,
                                        GL_CONVOLUTION_1D,
                                        GL_HISTOGRAM,
                                        GL_MINMAX,
                                        GL_COLOR_TABLE,
                                        GL_POST_CONVOLUTION_COLOR_TABLE};
    (below(2) ? glDisable : glEnable)(one(stages));
    if (below(3)) return;
    const std::vector<float> weights(64 * 64 * 4, .02f);
    const bool flat = below(2);
    const GLenum target = flat ? GL_CONVOLUTION_2D : GL_SEPARABLE_2D;
    const int width = below(12), height = below(12);
    if (flat)
      glConvolutionFilter2D(target, GL_RGBA, width, height, GL_RGBA, GL_FLOAT, weights.data());
    else
      glSeparableFilter2D(target, GL_LUMINANCE, width, height, GL_RGBA, GL_FLOAT, weights.data(), weights.data());
    static constexpr GLint borders[] = {GL_REDUCE, GL_CONSTANT_BORDER, GL_REPLICATE_BORDER};
    glConvolutionParameteri(target, GL_CONVOLUTION_BORDER_MODE, one(borders));
    glHistogram(GL_HISTOGRAM, 1 << below(9), GL_RGBA, !below(4));
    glColorTable(GL_COLOR_TABLE, GL_RGBA, 1 << below(9), GL_RGBA, GL_FLOAT, weights.data());
  }

  // Into memory that ends where the last row does.
  void read(int width, int height, const Format& format, const Type& type) {
    const int row = width * type.bytes * (type.packed ? 1 : format.components);
    std::vector<unsigned char> out(std::size_t((row + alignment - 1) / alignment * alignment * height));
    glReadPixels(below(300) - 30, below(300) - 30, width, height, format.format, type.type, out.data());
  }

  void call() {
    changeState();
    if (!below(3)) changeImaging();
    const int width = below(140), height = below(90);
    const Format format = one(formats);
    const Type type = one(types);
    static constexpr GLenum copied[] = {GL_COLOR, GL_COLOR, GL_DEPTH, GL_STENCIL};
    switch (below(4)) {
      case 0:
        return read(width, height, format, type);
      case 1:
        return glCopyPixels(below(300) - 30, below(300) - 30, width, height, one(copied));
      default:
        return glDrawPixels(width, height, format.format, type.type, image.data());
    }
  }
};

TEST(ImagingStorm, staysWithinItsMemory) {
  const Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8});
  const Window window = program.createWindow(256, 256);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  if (!std::strstr(reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS)), "GL_ARB_imaging"))
    GTEST_SKIP() << "no imaging subset";
  unsigned seed = 1;
  int calls = 500;
  if (const char* chosen = std::getenv("PIXEL_STORM")) std::sscanf(chosen, "%u,%d", &seed, &calls);
  Storm storm{std::mt19937(seed)};
  for (unsigned char& byte : storm.image) byte = static_cast<unsigned char>(storm.chance());
  for (int i = 0; i < calls; ++i) storm.call();
  while (glGetError()) {
  }

  // What came last is still a driver that draws.
  for (const GLenum stage : {GL_SCISSOR_TEST, GL_COLOR_LOGIC_OP}) glDisable(stage);
  glClearColor(0, 1, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);
  glFinish();
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

}  // namespace
