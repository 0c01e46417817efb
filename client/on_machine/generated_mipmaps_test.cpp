// GL_GENERATE_MIPMAP, while parts of the base level change.
#include <GL/gl.h>
#include <GL/glext.h>

#include <algorithm>
#include <random>
#include <string>

#include "client/on_machine/program.h"

namespace {

// Changes a texture with automatic mipmaps at random and compares its levels with those that GL
// generates for a second texture from the same base level. Texture 1 goes through the changes;
// texture 2 is filled anew for each comparison. A level is compared twice: as glGetTexImage
// returns it and as it is drawn. The steps come from a fixed seed, so a failure can be repeated.
constexpr int width = 64, height = 32, levels = 7;
using Texels = std::vector<GLuint>;

Texels levelOf(GLuint texture, int level) {
  // Sides stop at 1: level 6 of 64 by 32 is 1 by 1.
  Texels texels(std::size_t(std::max(width >> level, 1) * std::max(height >> level, 1)));
  glBindTexture(GL_TEXTURE_2D, texture);
  glGetTexImage(GL_TEXTURE_2D, level, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
  return texels;
}

// Draws a level in its own size: the texels that the chip has.
Texels drawLevel(int level) {
  // With one pixel per texel of this level, GL's choice falls on it: 64 texels across 16 pixels
  // give level 2. This needs a filter with mipmaps.
  const int w = std::max(width >> level, 1), h = std::max(height >> level, 1);
  glViewport(0, 0, w, h);
  glBegin(GL_QUADS);
  for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}})
    glTexCoord2i(x, y), glVertex2i(2 * x - 1, 2 * y - 1);
  glEnd();
  Texels pixels(std::size_t(w * h));
  glReadPixels(0, 0, w, h, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
  return pixels;
}

// After any changes the levels are those of a new texture with the same base level.
TEST(GeneratedMipmaps, MatchThoseOfANewTexture) {
  const Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_RED_SIZE, 8, GLX_ALPHA_SIZE, 8});
  ASSERT_TRUE(glXMakeCurrent(program.display, program.createWindow(width, height), program.createContext()));
  std::mt19937 random(1);
  const auto below = [&random](int limit) { return int(random() % unsigned(limit)); };
  const auto parameter = [](GLenum name, GLint value) { glTexParameteri(GL_TEXTURE_2D, name, value); };
  Texels noise(width * height);
  const auto change = [&](int level, int x, int y, int w, int h) {
    // The alpha is full because two of the formats store none and return 1 for it.
    for (GLuint& texel : noise) texel = GLuint(random()) | 0xFF000000;
    glTexSubImage2D(GL_TEXTURE_2D, level, x, y, w, h, GL_RGBA, GL_UNSIGNED_BYTE, noise.data());
  };
  glEnable(GL_TEXTURE_2D);
  glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
  for (const GLint format : {GL_RGBA8, GL_RGB5, GL_LUMINANCE8}) {
    glBindTexture(GL_TEXTURE_2D, 1);
    parameter(GL_GENERATE_MIPMAP, GL_TRUE);
    glTexImage2D(GL_TEXTURE_2D, 0, format, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, noise.data());
    // Follows GL_TEXTURE_MAX_LEVEL, whose initial value is 1000. Levels beyond it are not
    // compared.
    int last = 1000;
    std::string story;
    for (int step = 0; step < 150; ++step) {
      glBindTexture(GL_TEXTURE_2D, 1);
      const int kind = below(12), level = 1 + below(4);
      // One letter per step, a to l, for the report.
      story += char('a' + kind);
      switch (kind) {
        case 0:
          parameter(GL_TEXTURE_MIN_FILTER, GL_NEAREST);
          break;
        case 1:
          // Overwrites a generated level. The change of the base level after the switch must
          // replace it again.
          change(level, 0, 0, 1 + below(width >> level), 1 + below(height >> level));
          break;
        case 2:
          parameter(GL_TEXTURE_MAX_LEVEL, last = below(2) ? 2 : 1000);
          break;
        case 3:
          parameter(GL_GENERATE_MIPMAP, GL_FALSE);
          // Leaves the smaller levels outdated until the change after the switch, which must then
          // account for this half as well.
          change(0, 0, 0, width, height / 2);
          if (below(2)) drawLevel(0);
          parameter(GL_GENERATE_MIPMAP, GL_TRUE);
          break;
        case 4:
          glDisable(GL_TEXTURE_2D);
          change(0, 3, 5, 9, 7);
          if (below(2)) parameter(GL_TEXTURE_MAX_LEVEL, last = below(2) ? 3 : 1000);
          glEnable(GL_TEXTURE_2D);
          break;
        case 5:
          levelOf(1, level);
          break;
        default:
          drawLevel(0);
      }
      const int x = below(width), y = below(height);
      // Ends every step with a small change inside the base level while generation is on: x = 60
      // allows at most 4 columns.
      change(0, x, y, 1 + below(std::min(width - x, 9)), 1 + below(std::min(height - y, 9)));
      // Two of three steps skip the comparison, so changes pile up.
      if (below(3)) continue;

      parameter(GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
      // The base level is read back, so texture 2 starts from what the format has kept of the
      // colours.
      const Texels base = levelOf(1, 0);
      glBindTexture(GL_TEXTURE_2D, 2);
      parameter(GL_GENERATE_MIPMAP, GL_TRUE);
      glTexImage2D(GL_TEXTURE_2D, 0, format, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, base.data());
      for (int i = 0; i < std::min(levels, last + 1); ++i) {
        // levelOf() leaves texture 2 bound, hence the binding before the draw.
        const Texels expected = levelOf(2, i), shown = (glBindTexture(GL_TEXTURE_2D, 1), drawLevel(i));
        ASSERT_EQ(levelOf(1, i), expected) << std::hex << format << std::dec << ", level " << i << " after " << story;
        // glGetTexImage returns luminance in the red channel alone.
        const GLuint channels = format == GL_LUMINANCE8 ? 0xFF : ~0u;
        ASSERT_TRUE(std::ranges::equal(shown, expected, [=](GLuint a, GLuint b) { return !((a ^ b) & channels); }))
            << std::hex << format << std::dec << ", level " << i << " shown after " << story;
      }
      story.clear();
    }
    // The next format starts with a new texture and initial parameters, as last assumes.
    glDeleteTextures(1, std::to_array<GLuint>({1}).data());
  }
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

}  // namespace
