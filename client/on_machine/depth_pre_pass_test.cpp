// With the setting ZFillPass, part of a frame is drawn twice: first only its depths. The image must not change.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <cstdlib>
#include <random>

#include "client/on_machine/program.h"

namespace {

constexpr int size = 64;

struct Picture {
  std::vector<std::uint8_t> color = std::vector<std::uint8_t>(size * size * 4);
  std::vector<float> depth = std::vector<float>(size * size);
};

// Three textures with the most expensive filter: the more a pixel costs, the more draws the depth pass has.
void useTextures() {
  const std::uint8_t texels[2][2][4] = {{{255, 200, 150, 255}, {200, 255, 255, 128}},
                                        {{255, 255, 100, 255}, {180, 220, 255, 255}}};
  for (GLenum unit : {GL_TEXTURE2, GL_TEXTURE1, GL_TEXTURE0}) {
    glActiveTexture(unit);
    glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, GL_TRUE);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_ANISOTROPY_EXT, 16);
    glEnable(GL_TEXTURE_2D);
    glMultiTexCoord2f(unit, 0.3f, 0.8f);
  }
}

// Triangles of all depths, each a draw of its own.
void drawTriangles(int count, unsigned seed) {
  std::mt19937 random(seed);
  const auto value = [&] { return static_cast<float>(random() % 2001) / 1000 - 1; };
  for (int i = 0; i < count; ++i) {
    const float depth = value();
    const float corners[] = {value(), value(), depth, value(), value(), depth, value(), value(), depth};
    glColor4f(value(), value(), value(), 0.5f);
    glVertexPointer(3, GL_FLOAT, 0, corners);
    glDrawArrays(GL_TRIANGLES, 0, 3);
  }
}

struct Between {
  const char* name;
  void (*change)();
};
const Between scenes[] = {
    {"nothing", [] {}},
    {"blending", [] { glEnable(GL_BLEND), glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA); }},
    {"blending without depths",
     [] { glEnable(GL_BLEND), glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA), glDepthMask(GL_FALSE); }},
    {"alpha test", [] { glEnable(GL_ALPHA_TEST), glAlphaFunc(GL_GREATER, 0.4f); }},
    {"no colours", [] { glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE); }},
    {"one colour", [] { glColorMask(GL_TRUE, GL_FALSE, GL_FALSE, GL_TRUE); }},
    {"logic", [] { glEnable(GL_COLOR_LOGIC_OP), glLogicOp(GL_XOR); }},
    {"equal depths", [] { glDepthFunc(GL_EQUAL); }},
    {"the other way round", [] { glDepthFunc(GL_GEQUAL); }},
    {"no depth test", [] { glDisable(GL_DEPTH_TEST); }},
    {"cleared colours", [] { glClear(GL_COLOR_BUFFER_BIT); }},
    {"part of the colours cleared",
     [] { glEnable(GL_SCISSOR_TEST), glScissor(7, 9, 31, 40), glClear(GL_COLOR_BUFFER_BIT); }},
    {"cleared depths", [] { glClear(GL_DEPTH_BUFFER_BIT); }},
    {"another texture", [] { useTextures(); }},
    {"a copied picture",
     [] {
       glRasterPos2f(-0.5f, -0.5f);
       glCopyPixels(10, 10, 30, 30, GL_COLOR);
     }},
    {"a texture of what is drawn", [] { glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 0, 0, size, size, 0); }},
    {"another buffer", [] { glDrawBuffer(GL_FRONT); }},
    {"a primitive",
     [] {
       glBegin(GL_TRIANGLES);
       glVertex3f(-1, -1, 0), glVertex3f(1, -1, 0), glVertex3f(0, 1, 0.5f);
       glEnd();
     }},
    {"smooth lines", [] { glEnable(GL_LINE_SMOOTH), glPolygonMode(GL_FRONT_AND_BACK, GL_LINE); }},
    {"stencil", [] { glEnable(GL_STENCIL_TEST), glStencilOp(GL_INCR, GL_KEEP, GL_KEEP); }},
};

// Not with glPopAttrib, which would mark all state dirty.
void changeBack() {
  for (const GLenum enabled :
       {GL_BLEND, GL_ALPHA_TEST, GL_COLOR_LOGIC_OP, GL_SCISSOR_TEST, GL_LINE_SMOOTH, GL_STENCIL_TEST})
    glDisable(enabled);
  glEnable(GL_DEPTH_TEST);
  glDepthFunc(GL_LEQUAL);
  glDepthMask(GL_TRUE);
  glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
  glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
  glDrawBuffer(GL_BACK);
}

Picture draw(const char* setting, const Between& between) {
  setenv("lnx_ZFillPass", setting, 1);
  Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8});
  glXMakeCurrent(program.display, program.createWindow(size, size, 70, 90), program.createContext());
  unsetenv("lnx_ZFillPass");
  glEnableClientState(GL_VERTEX_ARRAY);
  useTextures();
  glEnable(GL_DEPTH_TEST);
  glDepthFunc(GL_LEQUAL);
  glClearColor(0.2f, 0.3f, 0.4f, 0);
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  drawTriangles(50, 1);
  between.change();
  drawTriangles(20, 2);
  changeBack();
  drawTriangles(50, 3);
  Picture picture;
  glReadPixels(0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE, picture.color.data());
  glReadPixels(0, 0, size, size, GL_DEPTH_COMPONENT, GL_FLOAT, picture.depth.data());
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  glXMakeCurrent(program.display, None, nullptr);
  return picture;
}

TEST(DepthPrePass, DoesNotChangeTheImage) {
  for (const Between& scene : scenes) {
    const Picture with = draw("1", scene), without = draw("0", scene);
    EXPECT_TRUE(with.color == without.color) << scene.name;
    EXPECT_TRUE(with.depth == without.depth) << scene.name;
  }
}

}  // namespace
