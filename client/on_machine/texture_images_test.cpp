// Textures between programs' memory, the framebuffer and the chip.
#include <GL/gl.h>

#include <algorithm>
#include <thread>

#include "client/on_machine/program.h"

namespace {

struct TextureImages : testing::Test {
  const Program program;
  const GLXContext context = program.createContext();
  const Window window = program.createWindow(64, 64);
  void SetUp() override {
    ASSERT_TRUE(glXMakeCurrent(program.display, window, context));
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
  }
  void clear(float red, float green, float blue) {
    glClearColor(red, green, blue, 1);
    glClear(GL_COLOR_BUFFER_BIT);
  }
  std::vector<GLubyte> image(int size) {
    std::vector<GLubyte> pixels(std::size_t(size) * std::size_t(size) * 3);
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGB, GL_UNSIGNED_BYTE, pixels.data());
    return pixels;
  }
};

TEST_F(TextureImages, takeWhatWasDrawn) {
  clear(1, 0, 0);
  glEnable(GL_SCISSOR_TEST);
  glScissor(0, 0, 8, 64);
  clear(0, 1, 0);
  glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 4, 0, 8, 8, 0);
  const std::vector<GLubyte> pixels = image(8);
  for (int x = 0; x < 8; x++) {
    EXPECT_EQ(pixels[std::size_t(3 * x)], x < 4 ? 0 : 255) << x;
    EXPECT_EQ(pixels[std::size_t(3 * x + 1)], x < 4 ? 255 : 0) << x;
  }
  clear(0, 0, 1);
  glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 6, 6, 0, 0, 2, 2);
  EXPECT_EQ(image(8)[3 * 63 + 2], 255);
  EXPECT_EQ(image(8)[3 * 61 + 2], 0);
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

TEST_F(TextureImages, areSharedByContexts) {
  glBindTexture(GL_TEXTURE_2D, 7);
  const GLubyte grey[] = {1, 2, 3};
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 1, 1, 0, GL_RGB, GL_UNSIGNED_BYTE, grey);
  const GLXContext other = program.createContext(context);
  std::thread([&] {
    ASSERT_TRUE(glXMakeCurrent(program.display, program.createWindow(8, 8), other));
    EXPECT_TRUE(glIsTexture(7));
    glBindTexture(GL_TEXTURE_2D, 7);
    GLubyte read[4] = {};
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGB, GL_UNSIGNED_BYTE, read);
    EXPECT_EQ(read[2], 3);
    const GLuint name = 7;
    glDeleteTextures(1, &name);
    glXMakeCurrent(program.display, None, nullptr);
  }).join();
  GLint bound = -1;
  glBindTexture(GL_TEXTURE_1D, 8);  // takes the lock, and with it the news
  glGetIntegerv(GL_TEXTURE_BINDING_2D, &bound);
  EXPECT_EQ(bound, 0);
  EXPECT_FALSE(glIsTexture(7));
}

}  // namespace
