// Which buffers a draw writes, and draws that write none.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <vector>

#include "client/on_machine/program.h"

namespace {

constexpr int size = 64;
constexpr float everywhere[] = {-1, -1, 3, -1, -1, 3};

// The parameter is lnx_SoftwareRendering: each test runs on the hardware and on the software path.
class DrawBuffers : public testing::TestWithParam<const char*> {
 protected:
  DrawBuffers() {
    setenv("lnx_SoftwareRendering", GetParam(), 1);
    program.emplace();
    window = program->createWindow(size, size, 70, 90);
    glXMakeCurrent(program->display, window, program->createContext());
    unsetenv("lnx_SoftwareRendering");
    glVertexPointer(2, GL_FLOAT, 0, everywhere);
    glEnableClientState(GL_VERTEX_ARRAY);
  }
  ~DrawBuffers() override { EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}); }

  static void clear(float red, float green, float blue) {
    glClearColor(red, green, blue, 0);
    glClear(GL_COLOR_BUFFER_BIT);
  }
  static int pixelOf(GLenum buffer) {
    GLubyte p[4];
    glReadBuffer(buffer);
    glReadPixels(size / 2, size / 2, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, p);
    return p[0] << 16 | p[1] << 8 | p[2];
  }

  std::optional<Program> program;
  Window window = 0;
};
INSTANTIATE_TEST_SUITE_P(, DrawBuffers, testing::Values("0", "1"));

TEST_P(DrawBuffers, FrontAndBackAreWrittenTogether) {
  clear(0, 1, 0);
  glXSwapBuffers(program->display, window);
  clear(1, 0, 0);
  EXPECT_EQ(pixelOf(GL_FRONT), 0x00FF00) << "the next picture is in the window already";
  EXPECT_EQ(pixelOf(GL_BACK), 0xFF0000);
  glDrawBuffer(GL_FRONT_AND_BACK);
  clear(0, 0, 1);
  for (const GLenum buffer : {GL_FRONT, GL_BACK}) EXPECT_EQ(pixelOf(buffer), 0x0000FF) << buffer;
  // With GL_FRONT_AND_BACK, the first of several outputs goes into both buffers.
  constexpr char text[] =
      "!!ARBfp1.0\nOPTION ZOX_draw_buffers;\nMOV result.color[0], fragment.color;\nMOV result.color[1], {0, 0, 1, 1};\n"
      "END\n";
  glProgramStringARB(GL_FRAGMENT_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, sizeof text - 1, text);
  for (const bool programmed : {false, true, false}) {
    (programmed ? glEnable : glDisable)(GL_FRAGMENT_PROGRAM_ARB);
    glColor3f(1, 1, programmed);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    for (const GLenum buffer : {GL_FRONT, GL_BACK})
      EXPECT_EQ(pixelOf(buffer), programmed ? 0xFFFFFF : 0xFFFF00) << buffer;
  }
}

// Each output of a program goes into its own draw buffer. Clears and fixed function write to all of them.
TEST_P(DrawBuffers, ReceiveOneProgramOutputEach) {
  GLint maximum = 0;
  glGetIntegerv(GL_MAX_DRAW_BUFFERS_ARB, &maximum);
  ASSERT_EQ(maximum, 4);
  constexpr char text[] =
      "!!ARBfp1.0\nOPTION ZOX_draw_buffers;\nMOV result.color[0], {0.2, 0, 0, 1};\n"
      "MOV result.color[1], {0, 0.4, 0, 1};\nMOV result.color[2], {0, 0, 0.6, 1};\nEND\n";
  glProgramStringARB(GL_FRAGMENT_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, sizeof text - 1, text);
  constexpr int colors[] = {0x330000, 0x006600, 0x000099}, cleared = 0xFF00FF, fixed = 0xFFFF00;
  constexpr GLenum none = GL_NONE, front = GL_FRONT_LEFT, back = GL_BACK_LEFT;
  for (const std::vector<GLenum>& buffers : std::vector<std::vector<GLenum>>{
           {back, front}, {front, back}, {none, back}, {front, none, back}, {none, none, front}, {back}}) {
    const auto outputOf = [&](GLenum buffer) {
      return std::find(buffers.begin(), buffers.end(), buffer) - buffers.begin();
    };
    const auto expectDrawn = [&](int expected, const char* what) {
      for (const GLenum buffer : {front, back}) {
        const std::ptrdiff_t output = outputOf(buffer);
        const bool drawn = output < std::ssize(buffers);
        EXPECT_EQ(pixelOf(buffer), !drawn     ? 0x0000FF
                                   : expected ? expected
                                              : colors[output])
            << what << " " << buffers.size() << (buffer == front ? " front" : " back");
      }
    };
    glDrawBuffer(GL_FRONT_AND_BACK);
    clear(0, 0, 1);
    glDrawBuffersARB(static_cast<GLsizei>(buffers.size()), buffers.data());
    clear(1, 0, 1);
    expectDrawn(cleared, "clear");
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ZERO);
    glEnable(GL_FRAGMENT_PROGRAM_ARB);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    expectDrawn(0, "program");
    glDisable(GL_FRAGMENT_PROGRAM_ARB);
    glDisable(GL_BLEND);
    glColor3f(1, 1, 0);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    expectDrawn(fixed, "fixed function");
  }
}

// Smooth edges, stipples and a program's fog apply to every output. Blending one with alpha 0 leaves the others alone.
TEST_P(DrawBuffers, ApplyCoverageAndFogToEveryOutput) {
  constexpr char text[] =
      "!!ARBfp1.0\nOPTION ZOX_draw_buffers;\nOPTION ARB_fog_linear;\nMOV result.color[0], program.local[0];\n"
      "MOV result.color[1], {1, 0, 0, 1};\nEND\n";
  glProgramStringARB(GL_FRAGMENT_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, sizeof text - 1, text);
  glFogi(GL_FOG_COORDINATE_SOURCE, GL_FOG_COORDINATE);
  glFogf(GL_FOG_END, 2);
  glFogCoordf(1);
  glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
  glEnable(GL_BLEND);
  glLineStipple(3, 0x5555);
  const auto draw = [](std::vector<GLenum> buffers, float firstAlpha) {
    glDrawBuffersARB(static_cast<GLsizei>(buffers.size()), buffers.data());
    glProgramLocalParameter4fARB(GL_FRAGMENT_PROGRAM_ARB, 0, 1, 0, 0, firstAlpha);
    glEnable(GL_FRAGMENT_PROGRAM_ARB);
    glBegin(GL_LINES);
    glVertex2f(-1, -0.5f), glVertex2f(1, 0.6f);
    glEnd();
    glDisable(GL_FRAGMENT_PROGRAM_ARB);
  };
  const auto redIn = [](GLenum buffer) {
    std::vector<GLubyte> red(size * size);
    glReadBuffer(buffer);
    glReadPixels(0, 0, size, size, GL_RED, GL_UNSIGNED_BYTE, red.data());
    return red;
  };
  for (const GLenum kind : {GL_LINE_SMOOTH, GL_LINE_STIPPLE})
    for (const float firstAlpha : {0.0f, 1.0f}) {
      glDrawBuffer(GL_FRONT_AND_BACK);
      clear(0, 0, 1);
      glEnable(kind);
      draw({GL_BACK_LEFT}, 0);
      draw({GL_BACK_LEFT, GL_FRONT_LEFT}, firstAlpha);
      glDisable(kind);
      const std::vector<GLubyte> first = redIn(GL_BACK), second = redIn(GL_FRONT);
      EXPECT_GT(*std::ranges::max_element(second), 100) << kind;
      EXPECT_EQ(first, firstAlpha == 0 ? std::vector<GLubyte>(size * size) : second) << kind;
    }
}

TEST_P(DrawBuffers, NoneLeavesTheReadBuffer) {
  clear(1, 0, 1);
  glDrawBuffer(GL_NONE);
  glDrawArrays(GL_TRIANGLES, 0, 3);
  EXPECT_EQ(pixelOf(GL_BACK), 0xFF00FF);
}

// Shadow maps of foliage are drawn like this.
TEST_P(DrawBuffers, NoneStillWritesAlphaTestedDepths) {
  const GLubyte texels[][4] = {{255, 255, 255, 0}, {255, 255, 255, 255}};
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
  for (const GLenum capability : {GL_TEXTURE_2D, GL_DEPTH_TEST, GL_ALPHA_TEST}) glEnable(capability);
  glAlphaFunc(GL_GREATER, 0.5f);
  glDrawBuffer(GL_NONE);
  for (const GLint environment : {GL_MODULATE, GL_REPLACE}) {
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, environment);
    glClear(GL_DEPTH_BUFFER_BIT);
    for (const float s : {0.25f, 0.75f}) {
      glTexCoord2f(s, 0.5f);
      glRectf(s < 0.5f ? -1 : 0, -1, s < 0.5f ? 0 : 1, 1);
    }
    float depths[2];
    for (const int i : {0, 1}) glReadPixels(size / 4 + i * size / 2, 9, 1, 1, GL_DEPTH_COMPONENT, GL_FLOAT, &depths[i]);
    EXPECT_EQ(depths[0], 1) << environment;
    EXPECT_NEAR(depths[1], 0.5f, 0.01f) << environment;
  }
}

TEST_P(DrawBuffers, InvalidProgramsWriteNothing) {
  clear(0, 0, 1);
  const GLubyte indices[] = {0, 1, 2};
  for (const GLenum target : {GL_VERTEX_PROGRAM_ARB, GL_FRAGMENT_PROGRAM_ARB}) {
    GLuint program;
    glGenProgramsARB(1, &program);
    glBindProgramARB(target, program);
    glEnable(target);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    EXPECT_EQ(glGetError(), GLenum{GL_INVALID_OPERATION});
    glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_BYTE, indices);
    EXPECT_EQ(glGetError(), GLenum{GL_INVALID_OPERATION});
    glBegin(GL_TRIANGLES);
    EXPECT_EQ(glGetError(), GLenum{GL_INVALID_OPERATION});
    EXPECT_EQ(pixelOf(GL_BACK), 0x0000FF);
    glDisable(target);
  }
  glColor3f(1, 1, 0);
  glDrawArrays(GL_TRIANGLES, 0, 3);
  EXPECT_EQ(pixelOf(GL_BACK), 0xFFFF00);
}

}  // namespace
