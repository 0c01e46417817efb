// With the setting ReversedDepth the chip counts shadow volumes with the opposite depth test. The image must not
// change.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <cstdlib>
#include <random>

#include "client/on_machine/program.h"

namespace {

constexpr int size = 64;

struct Triangles {
  explicit Triangles(unsigned seed) : random(seed) {}
  // Only a few different depths, so that many surfaces touch.
  void draw(int count) {
    glBegin(GL_TRIANGLES);
    for (int corner = 0; corner < 3 * count; ++corner) {
      if (corner % 3 == 0) depth = static_cast<float>(random() % 9) / 4 - 1;
      glVertex3f(place(), place(), depth);
    }
    glEnd();
  }
  float place() { return static_cast<float>(random() % 2001) / 1000 - 1; }

  std::mt19937 random;
  float depth = 0;
};

std::vector<GLuint> drawFrames(const char* setting) {
  setenv("lnx_PrivateBuffers", "1", 1);
  setenv("lnx_ReversedDepth", setting, 1);
  const Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8});
  const Window window = program.createWindow(size, size);
  glXMakeCurrent(program.display, window, program.createContext());
  unsetenv("lnx_PrivateBuffers");
  unsetenv("lnx_ReversedDepth");
  glDepthFunc(GL_LEQUAL);
  glEnable(GL_DEPTH_TEST);
  glEnable(GL_CULL_FACE);
  Triangles triangles(3);
  GLuint query;
  glGenQueries(1, &query);
  std::vector<GLuint> seen;
  for (int frame = 0; frame < 5; ++frame) {
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    triangles.draw(20);
    glEnable(GL_STENCIL_TEST);
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    glDepthMask(GL_FALSE);
    for (int pass = 0; pass < 12; ++pass) {
      glCullFace(pass % 2 ? GL_FRONT : GL_BACK);
      glStencilOp(GL_KEEP, pass % 2 ? GL_INCR_WRAP : GL_DECR_WRAP, GL_KEEP);
      triangles.draw(6);
      if (pass == 6) {  // passes with another stencil operation or depth test
        glStencilOp(GL_KEEP, GL_KEEP, GL_INCR_WRAP);
        triangles.draw(3);
        glDepthFunc(GL_GREATER);
        triangles.draw(3);
        glDepthFunc(GL_LEQUAL);
      }
      if (pass == 8) {
        glBeginQuery(GL_SAMPLES_PASSED, query);
        triangles.draw(3);
        glEndQuery(GL_SAMPLES_PASSED);
        glGetQueryObjectuiv(query, GL_QUERY_RESULT, &seen.emplace_back());
      }
      if (pass == 10) {  // a draw with colours, and one without the depth test
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        glColor3f(1, 0, 0);
        triangles.draw(3);
        glColor3f(1, 1, 1);
        glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
        glDisable(GL_DEPTH_TEST);
        triangles.draw(3);
        glEnable(GL_DEPTH_TEST);
      }
      if (pass == 9 && frame == 3) {
        glDepthMask(GL_TRUE);
        triangles.draw(3);
        glDepthMask(GL_FALSE);
      }
    }
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    for (const GLenum format : {GL_STENCIL_INDEX, GL_DEPTH_COMPONENT, GL_RGBA}) {
      std::vector<GLuint> pixels(size * size);
      const GLenum type = format == GL_RGBA ? GL_UNSIGNED_BYTE : GL_UNSIGNED_INT;
      glReadPixels(0, 0, size, size, format, type, pixels.data());
      seen.insert(seen.end(), pixels.begin(), pixels.end());
    }
    glDisable(GL_STENCIL_TEST);
    glXSwapBuffers(program.display, window);
  }
  return seen;
}

TEST(ShadowVolumes, AreTheSameWithReversedDepthTest) { EXPECT_TRUE(drawFrames("0") == drawFrames("1")); }

}  // namespace
