// A viewport that exceeds the rasteriser's range is cropped without moving the image, whether glViewport or glPopAttrib
// has set it, and whether fixed function or a program transforms the vertices.
#define GL_GLEXT_PROTOTYPES
#include <cstring>
#include <functional>

#include "client/on_machine/fragments.h"

namespace {

constexpr int wide = 4096, from = 30;  // the viewport's columns

struct WideViewports : Fragments {
  // Draws columns 40 to 49 of the window.
  void bar() const {
    glClear(GL_COLOR_BUFFER_BIT);
    glRectf((40 - from) * 2.0f / wide - 1, -1, (50 - from) * 2.0f / wide - 1, 1);
  }
  void expectBar(const char* what) const {
    std::array<GLubyte, 4 * size> row;
    glReadPixels(0, size / 2, size, 1, GL_RGBA, GL_UNSIGNED_BYTE, row.data());
    for (int x = 0; x < size; ++x) EXPECT_EQ(row[4 * x] > 0, x >= 40 && x < 50) << what << ", column " << x;
  }
};

TEST_F(WideViewports, KeepTheImageInPlace) {
  glLoadIdentity();
  const auto set = [] { glViewport(from, 0, wide, size); };
  const auto small = [] { glViewport(0, 0, size, size), glRectf(-1, -1, 1, 1); };
  const GLdouble plane[] = {1, 0, 0, 1 - (40 - from) * 2.0 / wide};
  const char* const text = "!!ARBvp1.0\nMOV result.position, vertex.position;\nMOV result.color, vertex.color;\nEND";
  const char* const source = "void main() { gl_Position = gl_Vertex; gl_FrontColor = gl_Color; }";
  const char* const matrix =
      "!!ARBvp1.0\nPARAM m[4] = { state.matrix.mvp };\nDP4 result.position.x, m[0], vertex.position;\n"
      "DP4 result.position.y, m[1], vertex.position;\nDP4 result.position.z, m[2], vertex.position;\n"
      "DP4 result.position.w, m[3], vertex.position;\nMOV result.color, vertex.color;\nEND";
  const auto useText = [](const char* program) {
    glProgramStringARB(GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(std::strlen(program)), program);
    glEnable(GL_VERTEX_PROGRAM_ARB);
  };
  const struct {
    const char* name;
    std::function<void()> prepare, undo = [] {};
  } cases[] = {
      {"set", set},
      {"popped", [&] { set(), bar(), glPushAttrib(GL_VIEWPORT_BIT), small(), glPopAttrib(); }},
      {"after a new matrix", [] { glTranslatef(0, 0, 0); }},
      {"clip plane", [&] { glClipPlane(GL_CLIP_PLANE0, plane), glEnable(GL_CLIP_PLANE0); },
       [] { glDisable(GL_CLIP_PLANE0); }},
      {"ARB program", [&] { useText(text); }},
      {"ARB program with the matrix", [&] { useText(matrix); }, [] { glDisable(GL_VERTEX_PROGRAM_ARB); }},
      {"program in the shading language",
       [&] {
         const GLuint shader = glCreateShader(GL_VERTEX_SHADER), linked = glCreateProgram();
         glShaderSource(shader, 1, &source, nullptr);
         glCompileShader(shader);
         glAttachShader(linked, shader);
         glLinkProgram(linked);
         glUseProgram(linked);
       },
       [] { glUseProgram(0); }},
  };
  for (const auto& c : cases) {
    c.prepare();
    bar();
    expectBar(c.name);
    c.undo();
  }
  GLint box[4];
  glGetIntegerv(GL_VIEWPORT, box);
  EXPECT_EQ(box[2], wide);

  // Smaller viewports after it are not affected.
  for (const bool popped : {false, true}) {
    small();
    glPushAttrib(GL_VIEWPORT_BIT);
    set(), bar();
    popped ? glPopAttrib() : small();
    if (!popped) glPopAttrib();
    glClear(GL_COLOR_BUFFER_BIT);
    glRectf(40 * 2.0f / size - 1, -1, 50 * 2.0f / size - 1, 1);
    expectBar(popped ? "small, popped" : "small, set");
  }
}

}  // namespace
