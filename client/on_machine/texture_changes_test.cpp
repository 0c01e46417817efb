// Many textures that are changed in every way between draws. Each draw must show the latest texels.
#include <algorithm>
#include <array>
#include <cstdint>
#include <random>
#include <vector>

#include "client/on_machine/program.h"

namespace {

using Color = std::array<std::uint8_t, 3>;
constexpr int window = 64;

// The expected texels of a texture. Layers are the faces of a cube or slices, each of width x height.
struct Model {
  GLenum target;
  int width = 0, height = 0, layers = 0;
  std::vector<Color> texels;
  Color& at(int x, int y, int layer) {
    return texels[(std::size_t(layer) * std::size_t(height) + std::size_t(y)) * std::size_t(width) + std::size_t(x)];
  }
};

class Changes : public testing::Test {
 protected:
  static constexpr int count = 12;

  Changes() {
    const GLenum targets[] = {GL_TEXTURE_2D, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP, GL_TEXTURE_RECTANGLE_ARB};
    for (int i = 0; i < count; i++) models_[std::size_t(i)].target = targets[i % 4];
    EXPECT_TRUE(glXMakeCurrent(program_.display, program_.createWindow(window, window), program_.createContext()));
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
  }

  int random(int below) { return std::uniform_int_distribution(0, below - 1)(numbers_); }
  std::vector<Color> pixels(int size) {
    std::vector<Color> colors(static_cast<std::size_t>(size));
    for (Color& color : colors)
      for (std::uint8_t& channel : color) channel = static_cast<std::uint8_t>(random(256));
    return colors;
  }

  void specify(Model& m) {
    m.width = 1 << random(7);
    m.height = m.target == GL_TEXTURE_CUBE_MAP ? m.width : 1 << random(7);
    m.layers = m.target == GL_TEXTURE_3D ? 1 << random(3) : m.target == GL_TEXTURE_CUBE_MAP ? 6 : 1;
    m.texels = pixels(m.width * m.height * m.layers);
    if (m.target == GL_TEXTURE_3D)
      glTexImage3D(m.target, 0, GL_RGBA8, m.width, m.height, m.layers, 0, GL_RGB, GL_UNSIGNED_BYTE, m.texels.data());
    else
      for (int layer = 0; layer < m.layers; layer++)
        glTexImage2D(imageTarget(m, layer), 0, GL_RGBA8, m.width, m.height, 0, GL_RGB, GL_UNSIGNED_BYTE,
                     &m.at(0, 0, layer));
  }
  static GLenum imageTarget(const Model& m, int layer) {
    return m.target == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + static_cast<GLenum>(layer) : m.target;
  }

  void changePart(Model& m) {
    const int x = random(m.width), y = random(m.height), layer = random(m.layers);
    const int width = 1 + random(m.width - x), height = 1 + random(m.height - y);
    std::vector<Color> part = pixels(width * height);
    if (width <= window && height <= window && random(3) == 0) {  // copied from the framebuffer
      std::ranges::fill(part, part[0]);
      const auto channel = [&](std::size_t i) { return static_cast<float>(part[0][i]) / 255; };
      glClearColor(channel(0), channel(1), channel(2), 1);
      glClear(GL_COLOR_BUFFER_BIT);
      if (m.target == GL_TEXTURE_3D)
        glCopyTexSubImage3D(m.target, 0, x, y, layer, 0, 0, width, height);
      else
        glCopyTexSubImage2D(imageTarget(m, layer), 0, x, y, 0, 0, width, height);
    } else if (m.target == GL_TEXTURE_3D) {
      glTexSubImage3D(m.target, 0, x, y, layer, width, height, 1, GL_RGB, GL_UNSIGNED_BYTE, part.data());
    } else {
      glTexSubImage2D(imageTarget(m, layer), 0, x, y, width, height, GL_RGB, GL_UNSIGNED_BYTE, part.data());
    }
    for (int j = 0; j < height; j++)
      for (int i = 0; i < width; i++) m.at(x + i, y + j, layer) = part[static_cast<std::size_t>(j * width + i)];
  }

  // Fills the window with one texel and compares the colour with the model.
  void show(Model& m) {
    const int x = random(m.width), y = random(m.height), layer = random(m.layers);
    const float s = (float(x) + 0.5f) / float(m.width), t = (float(y) + 0.5f) / float(m.height);
    float c[3] = {s, t, (float(layer) + 0.5f) / float(m.layers)};
    if (m.target == GL_TEXTURE_RECTANGLE_ARB) c[0] *= float(m.width), c[1] *= float(m.height);
    if (m.target == GL_TEXTURE_CUBE_MAP) {
      const float a = 2 * s - 1, b = 2 * t - 1;
      const float directions[6][3] = {{1, -b, -a}, {-1, -b, a}, {a, 1, b}, {a, -1, -b}, {a, -b, 1}, {-a, -b, -1}};
      std::copy_n(directions[layer], 3, c);
    }
    glEnable(m.target);
    glTexParameteri(m.target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(m.target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glBegin(GL_QUADS);
    glTexCoord3fv(c);
    for (const auto& [i, j] : {std::pair{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}) glVertex2i(i, j);
    glEnd();
    glDisable(m.target);
    Color shown;
    glReadPixels(random(window), random(window), 1, 1, GL_RGB, GL_UNSIGNED_BYTE, shown.data());
    ASSERT_EQ(shown, m.at(x, y, layer)) << std::hex << m.target << std::dec << " texel " << x << ' ' << y << ' '
                                        << layer << " of " << m.width << ' ' << m.height << ' ' << m.layers;
  }

  const Program program_;
  std::mt19937 numbers_{7};
  std::array<Model, count> models_;
};

TEST_F(Changes, TakeEffectInTheNextDraw) {
  for (int step = 0; step < 1500 && !HasFatalFailure(); step++) {
    SCOPED_TRACE(step);
    const int i = random(count);
    const auto name = static_cast<GLuint>(i + 1);
    Model& m = models_[static_cast<std::size_t>(i)];
    if (m.width && random(30) == 0) {
      glDeleteTextures(1, &name);
      m.width = 0;
    }
    glBindTexture(m.target, name);
    if (!m.width || random(12) == 0)
      specify(m);
    else if (random(2))
      changePart(m);
    if (random(3)) show(m);
  }
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

}  // namespace
