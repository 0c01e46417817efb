// ARB vertex programs as applications use them.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <string>

#include "client/on_machine/fragments.h"

namespace {

using Pixel = std::array<int, 3>;
constexpr GLenum target = GL_VERTEX_PROGRAM_ARB;

void load(const std::string& text, GLenum kind = target) {
  glProgramStringARB(kind, GL_PROGRAM_FORMAT_ASCII_ARB, static_cast<GLsizei>(text.size()), text.data());
}

struct VertexPrograms : Fragments {
  VertexPrograms() {
    glEnable(target);
    glBindProgramARB(target, 1);
  }
  // The window's middle after a quadrangle all over a blue window.
  Pixel drawn() const {
    glClearColor(0, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    quad();
    return middle();
  }
  static Pixel middle() {
    GLubyte rgba[4];
    glReadPixels(size / 2, size / 2, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
    return {rgba[0], rgba[1], rgba[2]};
  }
  Pixel drawnBy(const std::string& statements) const {
    load("!!ARBvp1.0\nOPTION ARB_position_invariant;\n" + statements + "\nEND\n");
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}) << statements << glGetString(GL_PROGRAM_ERROR_STRING_ARB);
    return drawn();
  }
};

// What a program says is what the window shows.
TEST_F(VertexPrograms, compute) {
  glColor3f(1, 0.2f, 0);
  glSecondaryColor3f(0.2f, 0.6f, 1);
  glNormal3f(0.2f, 0.4f, 0.6f);
  glFogCoordf(0.4f);
  glMultiTexCoord4f(GL_TEXTURE3, 0.2f, 0.4f, 0.6f, 0.8f);
  glVertexAttrib4fARB(7, 0.4f, 0.2f, 0.6f, 1);
  glVertexAttrib4NubARB(15, 0, 102, 51, 255);
  glProgramLocalParameter4fARB(target, 0, 0.2f, 0.4f, 0.6f, 1);
  glProgramEnvParameter4fARB(target, 7, 0.4f, 0.2f, 0.6f, 1);
  glProgramEnvParameter4fARB(target, 8, 1, 0.2f, 0, 2);
  glMatrixMode(GL_MODELVIEW);
  glTranslatef(0, 0, 0.2f);
  glFogf(GL_FOG_DENSITY, 0.2f);
  const GLfloat ambient[] = {0.4f, 0.2f, 0, 1};
  glMaterialfv(GL_FRONT, GL_AMBIENT, ambient);

  const struct {
    const char* statements;
    Pixel expected;
  } cases[] = {
      {"MOV result.color, vertex.color;", {255, 51, 0}},
      {"", {0, 0, 0}},
      {"MOV result.color.xz, vertex.color.secondary;", {51, 0, 255}},
      {"MOV result.color, vertex.normal;", {51, 102, 153}},
      {"MOV result.color, vertex.fogcoord;", {102, 0, 0}},
      {"MOV result.color, vertex.texcoord[3].wzyx;", {204, 153, 102}},
      {"MOV result.color, vertex.attrib[7];", {102, 51, 153}},
      {"ADD result.color, vertex.attrib[15], vertex.attrib[7];", {102, 153, 204}},
      {"MOV result.color, program.local[0];", {51, 102, 153}},
      {"ADD result.color, program.env[7], program.local[0];", {153, 153, 255}},
      {"MOV result.color, {0.2, 0.4, 0.6, 1};", {51, 102, 153}},
      {"TEMP t; SUB t, program.env[7], program.local[0]; ABS result.color, t;", {51, 51, 0}},
      {"MUL result.color, vertex.texcoord[3], -program.env[8].w;", {0, 0, 0}},
      {"MAD result.color, vertex.texcoord[3], program.env[8].w, -program.local[0];", {51, 102, 153}},
      {"SWZ result.color, vertex.texcoord[3], w, 1, 0, 1;", {204, 255, 0}},
      {"TEMP t; SWZ t, vertex.color, -1, -y, x, 1; MUL result.color, t, -1;", {255, 51, 0}},
      {"TEMP t; DPH t, vertex.normal, vertex.texcoord[3]; MUL result.color, t, 0.5;", {173, 173, 173}},
      {"TEMP t; XPD t, vertex.color, {0, 0, 1}; MOV result.color, -t.yxzw;", {255, 0, 0}},
      {"TEMP t; RCP t, program.env[8].w; RSQ t.y, program.local[0].y; MUL result.color, t, {1, 0.25, 0, 0};",
       {128, 101, 0}},
      {"TEMP t; EX2 t.x, -program.env[8].w; LG2 t.y, program.env[8].w; POW t.z, program.env[7].y, program.env[8].w;"
       " MUL result.color, t, {1, 0.4, 10, 1};",
       {64, 102, 102}},
      {"SGE result.color, vertex.normal, 0.4;", {0, 255, 255}},
      {"SLT result.color, vertex.normal, 0.4;", {255, 0, 0}},
      {"TEMP t; FLR t, {1.6, -1.4, 2.2, 0}; MUL result.color, t, {0.2, -0.2, 0.2, 0};", {51, 102, 102}},
      {"FRC result.color, {1.6, -1.4, 2.2, 0};", {153, 153, 51}},
      {"LIT result.color, {0.4, 0.5, 0, 2};", {255, 102, 64}},
      {"TEMP t; DST t, {0, 0.5, 0.4, 0}, {0, 0.8, 0, 0.2}; MOV result.color, t.yzwx;", {102, 102, 51}},
      {"TEMP t; LOG t, -12; MUL result.color, t, {0.2, 0.4, 0.1, 0};", {153, 153, 91}},
      {"PARAM m[4] = { state.matrix.modelview }; MOV result.color, m[2].w;", {51, 51, 51}},
      {"MOV result.color, state.fog.params.x;", {51, 51, 51}},
      {"MOV result.color, state.material.ambient;", {102, 51, 0}},
      {"ADDRESS a; PARAM p[3] = { program.env[6..8] }; ARL a.x, program.env[8].w; MOV result.color, p[a.x];",
       {255, 51, 0}},
      {"ADDRESS a; PARAM p[3] = { program.env[6..8] }; ARL a.x, 3; MOV result.color, p[a.x-2];", {102, 51, 153}},
  };
  for (const auto& c : cases) {
    const Pixel found = drawnBy(c.statements);
    for (std::size_t i = 0; i < 3; ++i) EXPECT_NEAR(found[i], c.expected[i], 1) << c.statements << " channel " << i;
  }
  glDisable(target);
  EXPECT_EQ(drawn(), (Pixel{255, 51, 0}));
}

TEST_F(VertexPrograms, followWhatChanges) {
  glBindProgramARB(target, 2);
  EXPECT_EQ(drawnBy("MOV result.color, program.env[1];"), (Pixel{0, 0, 0}));
  glProgramEnvParameter4fARB(target, 1, 1, 0, 1, 1);
  EXPECT_EQ(drawn(), (Pixel{255, 0, 255}));
  glBindProgramARB(target, 1);
  EXPECT_EQ(drawnBy("ADD result.color, program.local[1], state.fog.params.x;"), (Pixel{255, 255, 255}));
  glFogf(GL_FOG_DENSITY, 0.2f);
  EXPECT_EQ(drawn(), (Pixel{51, 51, 51}));
  glProgramLocalParameter4fARB(target, 1, 0.2f, 0, 0, 1);
  EXPECT_EQ(drawn(), (Pixel{102, 51, 51}));
  glBindProgramARB(target, 2);
  EXPECT_EQ(drawn(), (Pixel{255, 0, 255}));
  glDisable(target);
  glColor3f(0, 1, 0);
  EXPECT_EQ(drawn(), (Pixel{0, 255, 0}));
  glEnable(target);
  EXPECT_EQ(drawn(), (Pixel{255, 0, 255}));
  // The matrices are constants of the program.
  glMatrixMode(GL_MODELVIEW);
  glTranslatef(size, 0, 0);
  EXPECT_EQ(drawn(), (Pixel{0, 0, 255}));
  glLoadIdentity();
  EXPECT_EQ(drawn(), (Pixel{255, 0, 255}));
}

TEST_F(VertexPrograms, areDrawnWithFromArrays) {
  load(
      "!!ARBvp1.0\nPARAM m[4] = { state.matrix.mvp };\nTEMP p;\nMOV p, vertex.position;\n"
      "ADD p.x, p, vertex.attrib[5].w;\n"
      "DP4 result.position.x, m[0], p; DP4 result.position.y, m[1], p; DP4 result.position.z, m[2], p;\n"
      "DP4 result.position.w, m[3], p; ADD result.color, vertex.attrib[5], vertex.texcoord[1];\nEND\n");
  const GLfloat positions[] = {0, 0, size, 0, size, size, 0, size};
  const GLfloat colors[] = {1, 0.2f, 0, 0, 1, 0.2f, 0, 0, 1, 0.2f, 0, 0, 1, 0.2f, 0, 0};
  glMultiTexCoord3f(GL_TEXTURE1, 0, 0.2f, 0.4f);
  glClear(GL_COLOR_BUFFER_BIT);
  glEnableClientState(GL_VERTEX_ARRAY);
  glVertexPointer(2, GL_FLOAT, 0, positions);
  glEnableVertexAttribArrayARB(5);
  glVertexAttribPointerARB(5, 4, GL_FLOAT, GL_FALSE, 0, colors);
  glDrawArrays(GL_QUADS, 0, 4);
  EXPECT_EQ(middle(), (Pixel{255, 102, 102}));
  GLuint buffer;
  glGenBuffersARB(1, &buffer);
  glBindBufferARB(GL_ARRAY_BUFFER_ARB, buffer);
  glBufferDataARB(GL_ARRAY_BUFFER_ARB, sizeof colors, colors, GL_STATIC_DRAW_ARB);
  glVertexAttribPointerARB(5, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
  glClear(GL_COLOR_BUFFER_BIT);
  const GLushort indices[] = {0, 1, 2, 3};
  glDrawElements(GL_QUADS, 4, GL_UNSIGNED_SHORT, indices);
  EXPECT_EQ(middle(), (Pixel{255, 102, 102}));
}

TEST_F(VertexPrograms, feedFragmentPrograms) {
  constexpr GLenum fragments = GL_FRAGMENT_PROGRAM_ARB;
  glEnable(fragments);
  glBindProgramARB(fragments, 3);
  load(
      "!!ARBfp1.0\nTEMP t; MOV t, fragment.color; ADD t, t, fragment.texcoord[2];\n"
      "ADD t.y, t, fragment.fogcoord.x; ADD result.color, t, fragment.color.secondary;\nEND\n",
      fragments);
  ASSERT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  EXPECT_EQ(drawnBy("MOV result.color, {0.2, 0, 0, 0}; MOV result.texcoord[2], {0.2, 0.2, 0, 0};"
                    "MOV result.fogcoord.x, 0.4; MOV result.color.secondary, {0, 0, 1, 0};"),
            (Pixel{102, 153, 255}));
  glDisable(fragments);
  EXPECT_EQ(drawn(), (Pixel{51, 0, 0}));
  const GLfloat fogColor[] = {0, 1, 0, 1};
  glFogfv(GL_FOG_COLOR, fogColor);
  glFogi(GL_FOG_MODE, GL_LINEAR);
  glEnable(GL_FOG);
  const Pixel fogged = drawn();
  EXPECT_NEAR(fogged[0], 31, 1);
  EXPECT_NEAR(fogged[1], 102, 1);
}

TEST_F(VertexPrograms, saysWhatIsWrong) {
  EXPECT_EQ(drawnBy("MOV result.color, 1;"), (Pixel{255, 255, 255}));
  load("!!ARBvp1.0\nMOV result.colour, 1;\nEND");
  EXPECT_EQ(glGetError(), GLenum{GL_INVALID_OPERATION});
  GLint position = 0;
  glGetIntegerv(GL_PROGRAM_ERROR_POSITION_ARB, &position);
  EXPECT_GT(position, 0);
  EXPECT_EQ(drawn(), (Pixel{255, 255, 255}));
  glProgramEnvParameter4fARB(target, 256, 0, 0, 0, 0);
  EXPECT_EQ(glGetError(), GLenum{GL_INVALID_VALUE});
  const auto ask = [](GLenum name) {
    GLint value = -77;
    glGetProgramivARB(target, name, &value);
    return value;
  };
  EXPECT_TRUE(ask(GL_PROGRAM_UNDER_NATIVE_LIMITS_ARB));
  EXPECT_EQ(ask(GL_PROGRAM_INSTRUCTIONS_ARB), 1);
  EXPECT_GE(ask(GL_PROGRAM_NATIVE_INSTRUCTIONS_ARB), 5);
}

}  // namespace
