// Pixel rectangles that are read, drawn and copied.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

#include "client/on_machine/program.h"

extern "C" void glWindowPos2i(GLint x, GLint y);
extern "C" void glWindowPos2f(GLfloat x, GLfloat y);

namespace {

using Color = std::array<std::uint8_t, 4>;

constexpr Color red{255, 0, 0, 255}, green{0, 255, 0, 255}, blue{0, 0, 255, 255}, white{255, 255, 255, 255};

class Pixels : public testing::Test {
 protected:
  static constexpr int width = 64, height = 48;

  Pixels() {
    window = program.createWindow(width, height, 20, 10);
    EXPECT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  }
  ~Pixels() override { EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}); }

  static void fill(int x, int y, int w, int h, Color color) {
    glEnable(GL_SCISSOR_TEST);
    glScissor(x, y, w, h);
    glClearColor(float(color[0]) / 255, float(color[1]) / 255, float(color[2]) / 255, float(color[3]) / 255);
    glClear(GL_COLOR_BUFFER_BIT);
    glDisable(GL_SCISSOR_TEST);
  }
  static Color read(int x, int y) {
    Color color{};
    glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, color.data());
    color[3] = 255;  // the window may have no alpha
    return color;
  }

  const Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8}};
  Window window;
};

TEST_F(Pixels, AreReadInEveryFormat) {
  fill(0, 0, width, height, green);
  fill(10, 5, 20, 10, red);
  EXPECT_EQ(read(0, 0), green);
  EXPECT_EQ(read(10, 5), red);
  EXPECT_EQ(read(29, 14), red);
  EXPECT_EQ(read(30, 14), green);
  EXPECT_EQ(read(29, 15), green);

  std::uint8_t bgr[6] = {};
  glReadPixels(29, 5, 2, 1, GL_BGR, GL_UNSIGNED_BYTE, bgr);
  EXPECT_TRUE(std::ranges::equal(bgr, std::array{0, 0, 255, 0, 255, 0}));
  std::uint16_t packed = 0;
  glReadPixels(10, 5, 1, 1, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, &packed);
  EXPECT_EQ(packed, 0xF800);
  float values[2] = {};
  glReadPixels(29, 5, 2, 1, GL_RED, GL_FLOAT, values);
  EXPECT_EQ(values[0], 1);
  EXPECT_EQ(values[1], 0);

  // Pixels outside of the window leave the application's memory unchanged.
  std::uint8_t row[5] = {9, 9, 9, 9, 9};
  glReadPixels(-3, 0, 5, 1, GL_GREEN, GL_UNSIGNED_BYTE, row);
  EXPECT_TRUE(std::ranges::equal(row, std::array{9, 9, 9, 255, 255}));
}

struct Layout {
  GLenum format, type;
  int bytes;
};
constexpr Layout layouts[] = {{GL_RGB, GL_UNSIGNED_BYTE, 3},
                              {GL_RGBA, GL_UNSIGNED_BYTE, 4},
                              {GL_BGR, GL_UNSIGNED_BYTE, 3},
                              {GL_BGRA, GL_UNSIGNED_BYTE, 4},
                              {GL_RED, GL_UNSIGNED_BYTE, 1},
                              {GL_BLUE, GL_UNSIGNED_BYTE, 1},
                              {GL_ALPHA, GL_UNSIGNED_BYTE, 1},
                              {GL_LUMINANCE, GL_UNSIGNED_BYTE, 1},
                              {GL_RGBA, GL_BYTE, 4},
                              {GL_RGBA, GL_UNSIGNED_SHORT, 8},
                              {GL_BGR, GL_SHORT, 6},
                              {GL_GREEN, GL_UNSIGNED_SHORT, 2},
                              {GL_RGBA, GL_UNSIGNED_INT_8_8_8_8_REV, 4},
                              {GL_BGRA, GL_UNSIGNED_INT_8_8_8_8, 4},
                              {GL_RGB, GL_UNSIGNED_SHORT_5_6_5, 2},
                              {GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV, 2},
                              {GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4, 2},
                              {GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV, 4},
                              {GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, 2},
                              {GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, 4},
                              {GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, 1}};

// The chip writes directly into application memory that starts at a page boundary.
TEST_F(Pixels, AreReadInNarrowColumns) {
  fill(0, 0, width, height, blue);
  fill(5, 3, 1, 16, green);
  alignas(4096) static std::uint8_t page[4096];
  for (int columns : {1, 2, 3}) {
    std::ranges::fill(page, std::uint8_t{9});
    glReadPixels(5, 3, columns, 16, GL_RGBA, GL_UNSIGNED_BYTE, page);
    for (int i = 0; i < 16 * columns; ++i) EXPECT_EQ(page[4 * i + 1], i % columns ? 0 : 255) << columns << ' ' << i;
    EXPECT_EQ(page[64 * columns], 9);
  }
}

// The chip reads back rectangles inside of the window, the CPU reads others itself.
TEST_F(Pixels, AreTheSameOnBothReadbackPaths) {
  constexpr int left = 3, bottom = 2, w = 40, h = 30;
  glClearDepth(0);
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  glEnable(GL_SCISSOR_TEST);
  for (int y = 0; y < height; ++y) {
    glScissor(y % 8, y, width, 1);
    glClearColor(float(y & 1), float(y >> 1 & 1), float(y >> 2 & 1), 1);  // the paths round differently
    glClearDepth(y >> 1 & 1);
    glClearStencil(y);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  }
  glDisable(GL_SCISSOR_TEST);
  for (const Layout& layout : layouts) {
    SCOPED_TRACE(testing::Message() << std::hex << layout.format << ' ' << layout.type);
    std::vector<std::uint8_t> all(std::size_t(w * h * layout.bytes) + 16, 0xAB);
    glReadPixels(left, bottom, w, h, layout.format, layout.type, all.data());
    for (const auto& [x, y] : {std::pair{0, 0}, {39, 0}, {0, 29}, {4, 5}, {20, 17}, {39, 29}}) {
      std::vector<std::uint8_t> one(std::size_t(2 * width * layout.bytes));
      glReadPixels(left + x, bottom + y, width, 1, layout.format, layout.type, one.data());
      const auto* from = all.data() + (y * w + x) * layout.bytes;
      EXPECT_EQ(std::vector(from, from + layout.bytes), std::vector(one.begin(), one.begin() + layout.bytes))
          << x << ' ' << y;
    }
    EXPECT_EQ(all[std::size_t(w * h * layout.bytes)], 0xAB);
  }
}

TEST_F(Pixels, AreDrawnAtTheRasterPosition) {
  const Color image[2][3] = {{red, green, blue}, {white, red, green}};  // the lower row first
  glWindowPos2i(4, 7);
  glDrawPixels(3, 2, GL_RGBA, GL_UNSIGNED_BYTE, image);
  for (int y = 0; y < 2; ++y)
    for (int x = 0; x < 3; ++x) EXPECT_EQ(read(4 + x, 7 + y), image[y][x]) << x << ' ' << y;
  EXPECT_EQ(read(3, 7), (Color{0, 0, 0, 255}));
  EXPECT_EQ(read(4, 9), (Color{0, 0, 0, 255}));

  glPixelZoom(3, 2);
  glWindowPos2i(10, 10);
  glDrawPixels(3, 2, GL_RGBA, GL_UNSIGNED_BYTE, image);
  for (int y = 0; y < 4; ++y)
    for (int x = 0; x < 9; ++x) EXPECT_EQ(read(10 + x, 10 + y), image[y / 2][x / 3]) << x << ' ' << y;

  glPixelZoom(-1, -1);
  glWindowPos2i(40, 30);
  glDrawPixels(3, 2, GL_RGBA, GL_UNSIGNED_BYTE, image);
  for (int y = 0; y < 2; ++y)
    for (int x = 0; x < 3; ++x) EXPECT_EQ(read(39 - x, 29 - y), image[y][x]) << x << ' ' << y;

  const float halves[] = {1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 1, 1};
  glPixelZoom(0.5f, 1);
  glWindowPos2i(50, 20);
  glDrawPixels(4, 1, GL_RGB, GL_FLOAT, halves);
  EXPECT_NE(read(50, 20), (Color{0, 0, 0, 255}));
  EXPECT_NE(read(51, 20), (Color{0, 0, 0, 255}));
  EXPECT_EQ(read(52, 20), (Color{0, 0, 0, 255}));
}

// A pixel centre on the border between two pixels of the image belongs to the right or upper one, on the hardware path
// as on the software path, which draws images with swapped bytes.
TEST_F(Pixels, AreZoomedOntoPixelCentres) {
  const auto sourceOf = [](int pixel, double start, double zoom) {
    const double place = (pixel + 0.5 - start) / zoom;
    return int(zoom > 0 ? std::floor(place) : std::ceil(place) - 1);
  };
  const auto expectPlaces = [&](int columns, int rows, float start, float zoom, bool software) {
    std::vector<Color> image;
    for (int y = 0; y < rows; ++y)
      for (int x = 0; x < columns; ++x)
        image.push_back({std::uint8_t(x), std::uint8_t(y), std::uint8_t(1 + x / 256 + y / 256 * 16), 255});
    glClear(GL_COLOR_BUFFER_BIT);
    glPixelZoom(zoom, zoom);
    glWindowPos2f(start, start);
    glPixelStorei(GL_UNPACK_SWAP_BYTES, software);
    glDrawPixels(columns, rows, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
    std::vector<Color> all(width * height);
    glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, all.data());
    int wrong = 0;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) {
        const int column = sourceOf(x, start, zoom), row = sourceOf(y, start, zoom);
        const bool covered = column >= 0 && column < columns && row >= 0 && row < rows;
        wrong += all[y * width + x] != (covered ? image[row * columns + column] : Color{0, 0, 0, 255});
      }
    EXPECT_EQ(wrong, 0) << columns << " by " << rows << ", " << zoom << " at " << start
                        << (software ? ", software" : "");
  };
  for (const bool software : {false, true}) {
    for (const float start : {30.0f, 30.5f})
      for (const float zoom : {0.5f, -0.5f, 1.0f, -1.0f, 0.25f, 0.75f, 1.5f, -1.5f, 2.0f, 2.5f})
        expectPlaces(13, 13, start, zoom, software);
    expectPlaces(4, 4, 0.03125f, 15.5f, software);  // borders just after pixel centres
    expectPlaces(360, 360, 0.0625f, 0.13f, software);
    expectPlaces(360, 360, 47.8125f, -0.13f, software);
  }
}

TEST_F(Pixels, AreCopiedWithOverlap) {
  for (int i = 0; i < 8; ++i) fill(0, i, 16, 1, {std::uint8_t(30 * i), std::uint8_t(255 - 30 * i), 7, 255});
  glWindowPos2i(2, 1);
  glCopyPixels(0, 0, 16, 8, GL_COLOR);
  for (int i = 0; i < 8; ++i)
    EXPECT_EQ(read(5, 1 + i), (Color{std::uint8_t(30 * i), std::uint8_t(255 - 30 * i), 7, 255}));
  EXPECT_EQ(read(1, 5)[0], 150);
  EXPECT_EQ(read(17, 8)[0], 210);
}

// The window extends beyond the screen, where the chip's memory ends.
TEST_F(Pixels, AreReadAndCopiedAtTheScreensEdge) {
  constexpr int beyond = 15;
  for (const int side : {-beyond, DisplayWidth(program.display, 0) - width + beyond}) {
    XMoveWindow(program.display, window, side, -beyond);
    XSync(program.display, False);
    fill(0, 0, width, height, green);
    fill(20, 5, 20, 20, red);
    std::vector<Color> all(width * height);
    const auto shows = [&](const char* what, int x) {
      glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, all.data());
      EXPECT_EQ(all[5 * width + x][0], 255) << what << ", window at " << side;
      EXPECT_EQ(all[5 * width + x - 1][0], 0) << what << ", window at " << side;
    };
    shows("read", 20);
    glWindowPos2i(3, 0);
    glCopyPixels(0, 0, width, height, GL_COLOR);
    shows("copied", 23);
  }
}

TEST_F(Pixels, AreCopiedWithNegativeZoom) {
  const Color image[2][3] = {{red, green, blue}, {white, red, green}};
  glWindowPos2i(4, 7);
  glDrawPixels(3, 2, GL_RGBA, GL_UNSIGNED_BYTE, image);
  for (const auto& [zoomX, zoomY] : {std::pair{1, 1}, {-1, 1}, {1, -1}, {-1, -1}}) {
    const int x = 30 + 10 * zoomX, y = 20 + 10 * zoomY;
    glPixelZoom(GLfloat(zoomX), GLfloat(zoomY));
    glWindowPos2i(x, y);
    glCopyPixels(4, 7, 3, 2, GL_COLOR);
    for (int row = 0; row < 2; ++row)
      for (int column = 0; column < 3; ++column)
        EXPECT_EQ(read(zoomX > 0 ? x + column : x - column - 1, zoomY > 0 ? y + row : y - row - 1), image[row][column])
            << zoomX << ' ' << zoomY << ": " << column << ' ' << row;
  }
}

// When the chip copies pixels, this changes its registers and programs.
TEST_F(Pixels, DoNotAffectLaterDraws) {
  const auto draw = [](float x) {
    glBegin(GL_QUADS);
    for (const auto& [dx, y] : {std::pair{0.0f, -1.0f}, {0.5f, -1.0f}, {0.5f, 1.0f}, {0.0f, 1.0f}})
      glVertex2f(x + dx, y);
    glEnd();
  };
  glColor3f(1, 0, 0);
  draw(-1);
  glColor3f(0, 1, 0);
  std::vector<float> colors(std::size_t(width * height * 3));
  glReadPixels(0, 0, width, height, GL_RGB, GL_FLOAT, colors.data());
  draw(-0.5f);
  glWindowPos2i(width / 2, 0);
  glCopyPixels(0, 0, width / 4, height, GL_COLOR);
  draw(0.5f);
  for (const auto& [x, color] : {std::pair{3, red}, {20, green}, {35, red}, {60, green}}) EXPECT_EQ(read(x, 30), color);
}

TEST_F(Pixels, AreSetByBitmaps) {
  const GLubyte letter[] = {0x80, 0x40, 0xC1,
                            0x00};  // nine bits in two rows: 1 0 0 0 0 0 0 0 0, then 1 1 0 0 0 0 0 1 0
  glColor3f(0, 1, 0);
  glWindowPos2i(20, 12);
  glBitmap(9, 2, 1, 0, 11, 3, letter);
  glBitmap(9, 2, 0, 0, 0, 0, letter);
  for (const auto& [x, y] : {std::pair{20, 12}, {31, 15}}) {
    const int left = x == 20 ? 19 : 31;
    EXPECT_EQ(read(left, y), green);
    EXPECT_EQ(read(left + 1, y), (Color{0, 0, 0, 255}));
    EXPECT_EQ(read(left, y + 1), green);
    EXPECT_EQ(read(left + 1, y + 1), green);
    EXPECT_EQ(read(left + 7, y + 1), green);
    EXPECT_EQ(read(left + 8, y + 1), (Color{0, 0, 0, 255}));
  }
}

// A packed pixel is one number, which may have any address. Nothing beside the image is read or written.
TEST(PackedPixels, MayHaveAnyAddress) {
  for (const char* software : {"0", "1"}) {
    setenv("lnx_SoftwareRendering", software, 1);
    const Program program({GLX_RGBA, GLX_DOUBLEBUFFER});
    ASSERT_TRUE(glXMakeCurrent(program.display, program.createWindow(16, 16), program.createContext()));
    unsetenv("lnx_SoftwareRendering");
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    constexpr std::size_t bytes = 2 * 8 * 8;
    for (const std::size_t start : {0, 1})
      for (const float zoom : {1.0f, 0.5f}) {
        std::vector<std::uint8_t> image(start + bytes, 0x5A), found(start + bytes);
        glPixelZoom(zoom, zoom);
        for (int i = 0; i < 4; ++i) {
          glWindowPos2i(i % 2 * 4, i / 2 * 4);
          glDrawPixels(8, 8, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4, &image[start]);
        }
        glReadPixels(0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4, &found[start]);
        for (std::size_t i = start; i < found.size(); i += 2)
          EXPECT_EQ(found[i + 1] << 4 | found[i] >> 4, 0x5A5) << software << ", " << start << ", " << zoom;
      }
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  }
}

}  // namespace
