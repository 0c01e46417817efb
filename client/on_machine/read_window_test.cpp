// Drawing to one window or pbuffer while reading from another.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>

#include <cmath>
#include <vector>

#include "client/on_machine/program.h"

namespace {

class ReadWindow : public testing::Test {
 protected:
  static constexpr int small = 48, large = 120;
  const Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8}};
  GLXContext context = nullptr;
  GLXFBConfig config = nullptr;

  void SetUp() override {
    ASSERT_TRUE(program.visual);
    int count = 0;
    const int wanted[] = {GLX_DRAWABLE_TYPE,
                          GLX_WINDOW_BIT | GLX_PBUFFER_BIT,
                          GLX_DOUBLEBUFFER,
                          True,
                          GLX_RED_SIZE,
                          8,
                          GLX_DEPTH_SIZE,
                          24,
                          GLX_STENCIL_SIZE,
                          8,
                          None};
    GLXFBConfig* const configs = glXChooseFBConfig(program.display, 0, wanted, &count);
    for (int i = 0; i < count && !config; ++i) {
      int id = 0;
      glXGetFBConfigAttrib(program.display, configs[i], GLX_VISUAL_ID, &id);
      if (VisualID(id) == program.visual->visualid) config = configs[i];
    }
    if (configs) XFree(configs);
    ASSERT_TRUE(config);
    context = program.createContext();
  }
  void TearDown() override {
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    glXMakeCurrent(program.display, None, nullptr);
  }

  GLXDrawable create(bool pbuffer, int size, int place) const {
    const int attributes[] = {GLX_PBUFFER_WIDTH, size, GLX_PBUFFER_HEIGHT, size, None};
    return pbuffer ? glXCreatePbuffer(program.display, config, attributes)
                   : program.createWindow(unsigned(size), unsigned(size), place, 10);
  }

  static void clear(float red, float depth, int stencil) {
    glClearColor(red, 0.4f, 0.8f, 1);
    glClearDepth(depth);
    glClearStencil(stencil);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  }
  // The lower and the upper half differ, so that a flipped image is noticed.
  static void fill(int size) {
    clear(0.2f, 0.25f, 7);
    glEnable(GL_SCISSOR_TEST);
    glScissor(0, size / 2, size, size / 2);
    clear(0.6f, 0.75f, 9);
    glDisable(GL_SCISSOR_TEST);
  }

  static float readOne(int x, int y, GLenum format) {
    float value[4]{};
    glReadPixels(x, y, 1, 1, format, GL_FLOAT, value);
    return value[0];
  }
  // Reads a block at the right edge, and checks the first component of its lowest and of its highest row.
  static void expectBlock(int size, GLenum format, GLenum type, float low, float high) {
    constexpr int width = 20, height = 30;
    std::vector<float> floats(width * height * 4);
    std::vector<unsigned char> bytes(width * height * 4);
    glReadPixels(size - width, size / 2 - height / 2, width, height, format, type,
                 type == GL_FLOAT ? static_cast<void*>(floats.data()) : bytes.data());
    const int components = format == GL_RGBA ? 4 : 1;
    const auto at = [&](int row) {
      const std::size_t place = std::size_t(row * width * components);
      return type == GL_FLOAT ? floats[place] : float(bytes[place]) / (format == GL_STENCIL_INDEX ? 1.0f : 255.0f);
    };
    EXPECT_NEAR(at(0), low, 0.01) << std::hex << format << " " << type;
    EXPECT_NEAR(at(height - 1), high, 0.01) << std::hex << format << " " << type;
  }

  void check(bool drawsToPbuffer, bool readsPbuffer, int drawn, int read) {
    SCOPED_TRACE(testing::Message() << "draws to " << (drawsToPbuffer ? "pbuffer " : "window ") << drawn << ", reads "
                                    << (readsPbuffer ? "pbuffer " : "window ") << read);
    const GLXDrawable to = create(drawsToPbuffer, drawn, 20), from = create(readsPbuffer, read, 200);
    ASSERT_TRUE(glXMakeContextCurrent(program.display, from, from, context));
    glViewport(0, 0, drawn, drawn);
    fill(read);
    ASSERT_TRUE(glXMakeContextCurrent(program.display, to, from, context));
    clear(1, 0.5f, 1);

    const int middle = read / 2;
    for (const int x : {3, read - 4}) {
      EXPECT_NEAR(readOne(x, middle - 5, GL_RGBA), 0.2f, 0.01);
      EXPECT_NEAR(readOne(x, middle + 5, GL_RGBA), 0.6f, 0.01);
      EXPECT_NEAR(readOne(x, middle - 5, GL_DEPTH_COMPONENT), 0.25f, 0.01);
      EXPECT_NEAR(readOne(x, middle + 5, GL_DEPTH_COMPONENT), 0.75f, 0.01);
      EXPECT_EQ(readOne(x, middle - 5, GL_STENCIL_INDEX), 7);
      EXPECT_EQ(readOne(x, middle + 5, GL_STENCIL_INDEX), 9);
    }
    for (const GLenum type : {GL_UNSIGNED_BYTE, GL_FLOAT}) {
      expectBlock(read, GL_RGBA, type, 0.2f, 0.6f);
      expectBlock(read, GL_DEPTH_COMPONENT, type, 0.25f, 0.75f);
      expectBlock(read, GL_STENCIL_INDEX, type, 7, 9);
    }
    expectBlock(read, GL_LUMINANCE, GL_UNSIGNED_BYTE, 1, 1);

    // Copies to the window and into a texture, with and without pixel transfer.
    const int size = 16, fromX = read - size, fromY = middle - size / 2;
    float texels[size * size][4];
    for (const float scale : {1.0f, 0.5f}) {
      glPixelTransferf(GL_RED_SCALE, scale);
      glWindowPos2i(4, 4);
      glCopyPixels(fromX, fromY, size, size, GL_COLOR);
      glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, fromX, fromY, size, size, 0);
      glPixelTransferf(GL_RED_SCALE, 1);
      glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_FLOAT, texels);
      EXPECT_NEAR(texels[0][0], 0.2f * scale, 0.01);
      EXPECT_NEAR(texels[size * size - 1][0], 0.6f * scale, 0.01);
      ASSERT_TRUE(glXMakeContextCurrent(program.display, to, to, context));
      EXPECT_NEAR(readOne(5, 5, GL_RGBA), 0.2f * scale, 0.01);
      EXPECT_NEAR(readOne(5, 4 + size - 2, GL_RGBA), 0.6f * scale, 0.01);
      ASSERT_TRUE(glXMakeContextCurrent(program.display, to, from, context));
    }
    glWindowPos2i(4, 4);
    glCopyPixels(fromX, fromY, size, size, GL_STENCIL);
    ASSERT_TRUE(glXMakeContextCurrent(program.display, to, to, context));
    EXPECT_EQ(readOne(5, 5, GL_STENCIL_INDEX), 7);
    EXPECT_EQ(readOne(5, 4 + size - 2, GL_STENCIL_INDEX), 9);
    EXPECT_NEAR(readOne(30, 30, GL_DEPTH_COMPONENT), 0.5f, 0.01);
  }
};

TEST_F(ReadWindow, MayDifferFromTheDrawWindow) {
  for (const bool drawsToPbuffer : {false, true})
    for (const bool readsPbuffer : {false, true}) {
      check(drawsToPbuffer, readsPbuffer, small, large);
      check(drawsToPbuffer, readsPbuffer, large, small);
    }
}

}  // namespace
