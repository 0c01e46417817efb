// The imaging subset in glDrawPixels and glCopyPixels. Only workstation cards offer it.
#include <algorithm>
#include <cstring>
#include <vector>

#include "client/on_machine/program.h"

extern "C" void glWindowPos2i(GLint x, GLint y);

namespace {

class Imaging : public testing::Test {
 protected:
  static constexpr int width = 30, height = 22, left = 7, low = 9;

  void SetUp() override {
    window = program.createWindow(64, 48, 15, 21);
    ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
    if (!std::strstr(reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS)), "GL_ARB_imaging"))
      GTEST_SKIP() << "no imaging subset";
    glClear(GL_COLOR_BUFFER_BIT);
    for (std::size_t i = 0; i < image.size(); ++i) image[i] = float(i * 2654435761u >> 20 & 255) / 255;
  }
  void TearDown() override { EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}); }

  float at(int x, int y, int channel) const { return image[std::size_t((y * width + x) * 3 + channel)]; }

  // `expected` returns a channel of the image after pixel transfer.
  template <class Expected>
  void drawAndCompare(int resultWidth, int resultHeight, Expected expected) {
    glWindowPos2i(left, low);
    glDrawPixels(width, height, GL_RGB, GL_FLOAT, image.data());
    for (const GLenum stage : {GL_CONVOLUTION_2D, GL_COLOR_TABLE, GL_POST_CONVOLUTION_COLOR_TABLE}) glDisable(stage);
    std::vector<GLubyte> read(64 * 48 * 4);
    glReadPixels(0, 0, 64, 48, GL_RGBA, GL_UNSIGNED_BYTE, read.data());
    int wrong = 0;
    for (int y = 0; y < 48; ++y)
      for (int x = 0; x < 64; ++x)
        for (int c = 0; c < 3; ++c) {
          const bool inside = x >= left && y >= low && x < left + resultWidth && y < low + resultHeight;
          const float wanted = inside ? std::clamp(expected(x - left, y - low, c), 0.0f, 1.0f) * 255 : 0;
          const float got = read[std::size_t((y * 64 + x) * 4 + c)];
          if (std::abs(got - wanted) > 3 && ++wrong < 5)
            ADD_FAILURE() << x << ", " << y << ", " << c << ": " << got << " and not " << wanted;
        }
    EXPECT_EQ(wrong, 0);
  }

  const Program program;
  Window window = 0;
  std::vector<float> image = std::vector<float>(width * height * 3);
};

TEST_F(Imaging, ConvolvesAndAppliesColorTables) {
  float kernel[27], table[256 * 3];
  for (int i = 0; i < 27; ++i) kernel[i] = float(i * 7 % 5) / 20;
  for (int i = 0; i < 256; ++i)
    for (int c = 0; c < 3; ++c) table[3 * i + c] = c ? float(i) / 255 / float(c) : 1 - float(i) / 255;
  glConvolutionFilter2D(GL_CONVOLUTION_2D, GL_RGB, 3, 3, GL_RGB, GL_FLOAT, kernel);
  glColorTable(GL_POST_CONVOLUTION_COLOR_TABLE, GL_RGB, 256, GL_RGB, GL_FLOAT, table);
  glEnable(GL_CONVOLUTION_2D);
  glEnable(GL_POST_CONVOLUTION_COLOR_TABLE);
  drawAndCompare(width - 2, height - 2, [&](int x, int y, int c) {
    float sum = 0;
    for (int i = 0; i < 9; ++i) sum += kernel[3 * i + c] * at(x + i % 3, y + i / 3, c);
    sum = std::clamp(sum, 0.0f, 1.0f);
    return c ? sum / float(c) : 1 - sum;
  });
}

TEST_F(Imaging, SplitsLargeFiltersIntoPasses) {
  std::vector<float> kernel(7 * 9);
  for (std::size_t i = 0; i < kernel.size(); ++i) kernel[i] = float(i % 4) / 90;
  glConvolutionFilter2D(GL_CONVOLUTION_2D, GL_LUMINANCE, 7, 9, GL_LUMINANCE, GL_FLOAT, kernel.data());
  glConvolutionParameteri(GL_CONVOLUTION_2D, GL_CONVOLUTION_BORDER_MODE, GL_REPLICATE_BORDER);
  glEnable(GL_CONVOLUTION_2D);
  drawAndCompare(width, height, [&](int x, int y, int c) {
    float sum = 0;
    for (int j = 0; j < 9; ++j)
      for (int i = 0; i < 7; ++i)
        sum += kernel[std::size_t(j * 7 + i)] *
               at(std::clamp(x + i - 3, 0, width - 1), std::clamp(y + j - 4, 0, height - 1), c);
    return sum;
  });
}

// One-dimensional filters do not apply to images, and the scale after the convolution needs a filter.
TEST_F(Imaging, ScalesOnlyAfterConvolution) {
  const float kernel[2] = {0.5f, 0.25f};
  glConvolutionFilter1D(GL_CONVOLUTION_1D, GL_LUMINANCE, 2, GL_LUMINANCE, GL_FLOAT, kernel);
  glEnable(GL_CONVOLUTION_1D);
  glPixelTransferf(GL_POST_CONVOLUTION_RED_SCALE, 0.25f);
  drawAndCompare(width, height, [&](int x, int y, int c) { return at(x, y, c); });
  glDisable(GL_CONVOLUTION_1D);
}

TEST_F(Imaging, AppliesToCopies) {
  glWindowPos2i(left, low);
  glDrawPixels(width, height, GL_RGB, GL_FLOAT, image.data());
  float table[256 * 3];
  for (int i = 0; i < 256; ++i)
    for (int c = 0; c < 3; ++c) table[3 * i + c] = c ? float(i) / 255 / float(c) : 1 - float(i) / 255;
  glColorTable(GL_COLOR_TABLE, GL_RGB, 256, GL_RGB, GL_FLOAT, table);
  glEnable(GL_COLOR_TABLE);
  const int x0 = 30, y0 = 15;  // overlaps a corner of the source
  glWindowPos2i(x0, y0);
  glCopyPixels(left, low, width, height, GL_COLOR);
  glDisable(GL_COLOR_TABLE);
  std::vector<GLubyte> read(width * height * 4);
  glReadPixels(x0, y0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, read.data());
  int wrong = 0;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      for (int c = 0; c < 3; ++c) {
        const float value = at(x, y, c), wanted = 255 * (c ? value / float(c) : 1 - value);
        wrong += std::abs(float(read[std::size_t((y * width + x) * 4 + c)]) - wanted) > 2;
      }
  EXPECT_EQ(wrong, 0);
}

// The mean of a uniform image is that image, up to its edges.
TEST_F(Imaging, ConvolvesMinifiedImages) {
  constexpr int filter = 11, large = 41, small = 20;
  const std::vector<float> mean(filter * filter, 1.0f / (filter * filter)), grey(large * large, 0.75f);
  glConvolutionFilter2D(GL_CONVOLUTION_2D, GL_LUMINANCE, filter, filter, GL_LUMINANCE, GL_FLOAT, mean.data());
  glConvolutionParameteri(GL_CONVOLUTION_2D, GL_CONVOLUTION_BORDER_MODE, GL_REPLICATE_BORDER);
  glEnable(GL_CONVOLUTION_2D);
  glPixelZoom(0.5f, 0.5f);
  glWindowPos2i(left, low);
  glDrawPixels(large, large, GL_LUMINANCE, GL_FLOAT, grey.data());
  glDisable(GL_CONVOLUTION_2D);
  std::vector<GLubyte> read(small * small);
  glReadPixels(left, low, small, small, GL_RED, GL_UNSIGNED_BYTE, read.data());
  const auto [minimum, maximum] = std::ranges::minmax(read);
  EXPECT_NEAR(minimum, 191, 2);
  EXPECT_NEAR(maximum, 191, 2);
}

// Also for maps that no draw has used yet, and while another context draws.
TEST_F(Imaging, KeepsPixelMapsOfEachContext) {
  const GLXContext first = glXGetCurrentContext(), second = program.createContext();
  glXMakeCurrent(program.display, window, second);
  const std::vector<GLubyte> grey(16 * 16 * 4, 100);
  for (const GLfloat value : {0.75f, 0.25f}) {
    for (int map = GL_PIXEL_MAP_R_TO_R; map <= GL_PIXEL_MAP_A_TO_A; ++map) glPixelMapfv(GLenum(map), 1, &value);
    glPixelTransferi(GL_MAP_COLOR, GL_TRUE);
    glPixelTransferf(GL_POST_COLOR_MATRIX_RED_SCALE, 0.5f);
    glXMakeCurrent(program.display, window, first);
    glRectf(-1, -1, 1, 1);
    glXMakeCurrent(program.display, window, second);
    glWindowPos2i(0, 0);
    glDrawPixels(16, 16, GL_RGBA, GL_UNSIGNED_BYTE, grey.data());
    glXMakeCurrent(program.display, window, first);  // this context reads without maps
    GLubyte pixel[4];
    glReadPixels(9, 9, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    EXPECT_NEAR(pixel[0], 255 * value / 2, 2);
    EXPECT_NEAR(pixel[1], 255 * value, 2);
    glXMakeCurrent(program.display, window, second);
  }
}

// The shader of the texture copy has its constants in the same registers.
TEST_F(Imaging, PreservesTextureEnvironmentColors) {
  const std::vector<GLubyte> white(4 * 4 * 4, 255);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, white.data());
  const float color[] = {0, 1, 0, 0};
  glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, color);
  glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_BLEND);
  for (const bool copies : {false, true}) {
    if (copies) {
      glClearColor(1, 1, 1, 1);
      glClear(GL_COLOR_BUFFER_BIT);
      glMatrixMode(GL_COLOR);
      glScalef(1, 1, .5f);
      glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 4, 4);
      glLoadIdentity();
    }
    glEnable(GL_TEXTURE_2D);
    glRectf(-1, -1, 1, 1);
    GLubyte pixel[4];
    glReadPixels(30, 30, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    EXPECT_EQ(pixel[0], 0) << copies;
    EXPECT_EQ(pixel[1], 255) << copies;
  }
}

}  // namespace
