// Textured pictures as programs see them.
#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "client/on_machine/program.h"

namespace {

using Color = std::array<std::uint8_t, 4>;
constexpr Color red{255, 0, 0, 255}, green{0, 255, 0, 255}, blue{0, 0, 255, 255}, white{255, 255, 255, 255};

class Textures : public testing::Test {
 protected:
  static constexpr int size = 64;

  Textures() {
    const Window window = program.createWindow(size, size, 20, 10);
    EXPECT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
    glClear(GL_COLOR_BUFFER_BIT);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D);
  }
  ~Textures() override { EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}); }

  // The whole window, with the texture from 0 to `s` and `t`.
  static void drawQuad(float s = 1, float t = 1) {
    glBegin(GL_QUADS);
    glTexCoord2f(0, 0);
    glVertex2f(-1, -1);
    glTexCoord2f(s, 0);
    glVertex2f(1, -1);
    glTexCoord2f(s, t);
    glVertex2f(1, 1);
    glTexCoord2f(0, t);
    glVertex2f(-1, 1);
    glEnd();
  }
  static Color read(int x, int y) {
    Color color{};
    glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, color.data());
    color[3] = 255;
    return color;
  }

  const Program program;
};

TEST_F(Textures, coverAQuad) {
  const Color texels[2][2] = {{red, green}, {blue, white}};
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
  drawQuad();
  for (int y = 0; y < 2; ++y)
    for (int x = 0; x < 2; ++x) {
      EXPECT_EQ(read(x * 32, y * 32), texels[y][x]) << x << ' ' << y;
      EXPECT_EQ(read(x * 32 + 31, y * 32 + 31), texels[y][x]) << x << ' ' << y;
    }
}

}  // namespace
