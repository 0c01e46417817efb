// Images and bitmaps sample textures at the coordinates of the raster position, whichever textures are bound by then.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <array>
#include <cstring>
#include <string>

#include "client/on_machine/program.h"

namespace {

using Color = std::array<int, 3>;
constexpr GLenum rectangle = GL_TEXTURE_RECTANGLE_ARB;
constexpr int size = 8;

class ImageCoordinates : public testing::Test {
 protected:
  ImageCoordinates() {
    glXMakeCurrent(program.display, program.createWindow(64, 64), program.createContext());
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    std::memset(white, 255, sizeof white);
  }
  ~ImageCoordinates() override { EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR}); }

  static void sampleNearest(GLenum target) {
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
  }
  // Texel (x, y) has the colour (10 x, 10 y, 0).
  static GLuint createRectangle(int width, int height) {
    GLuint name;
    glGenTextures(1, &name);
    glBindTexture(rectangle, name);
    sampleNearest(rectangle);
    std::vector<std::uint8_t> texels;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) texels.insert(texels.end(), {std::uint8_t(10 * x), std::uint8_t(10 * y), 0});
    glTexImage2D(rectangle, 0, GL_RGB8, width, height, 0, GL_RGB, GL_UNSIGNED_BYTE, texels.data());
    return name;
  }

  static void expect(Color color, const std::string& what) {
    std::uint8_t read[4];
    glReadPixels(35, 35, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, read);
    for (std::size_t i = 0; i < 3; ++i) EXPECT_NEAR(read[i], color[i], 2) << what << ", channel " << i;
  }
  void expectImages(Color color, const std::string& what) const {
    glClear(GL_COLOR_BUFFER_BIT);
    glDrawPixels(size, size, GL_RGBA, GL_UNSIGNED_BYTE, white);
    expect(color, what + ", glDrawPixels");
    glClear(GL_COLOR_BUFFER_BIT);
    glBitmap(size, size, 0, 0, 0, 0, white);
    expect(color, what + ", glBitmap");
  }

  const Program program;
  std::uint8_t white[size * size * 4];
};

void useProgram(GLenum target, const char* text) {
  glProgramStringARB(target, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(std::strlen(text)), text);
  glEnable(target);
}

void useVertexShader() {
  const char* source = "void main() { gl_Position = gl_Vertex; gl_TexCoord[0] = gl_MultiTexCoord0; }";
  const GLhandleARB shader = glCreateShaderObjectARB(GL_VERTEX_SHADER_ARB), linked = glCreateProgramObjectARB();
  glShaderSourceARB(shader, 1, &source, nullptr);
  glCompileShaderARB(shader);
  glAttachObjectARB(linked, shader);
  glLinkProgramARB(linked);
  glUseProgramObjectARB(linked);
}

// Coordinates of rectangle textures count texels in GL, but the chip samples with normalised ones.
TEST_F(ImageCoordinates, CountTexelsOfRectangles) {
  const GLuint wide = createRectangle(20, 10), high = createRectangle(10, 20);
  const struct {
    const char* name;
    void (*use)();
  } vertexStages[] = {{"fixed functions", [] {}},
                      {"ARB program",
                       [] {
                         useProgram(GL_VERTEX_PROGRAM_ARB,
                                    "!!ARBvp1.0\nMOV result.position, vertex.position;\n"
                                    "MOV result.texcoord, vertex.texcoord;\nEND");
                       }},
                      {"shader", [] { glDisable(GL_VERTEX_PROGRAM_ARB), useVertexShader(); }}};
  constexpr float s = 5.35f, t = 7.35f;  // dividing by the sizes and multiplying again would change them
  glTexCoord2f(s, t);
  for (const auto& stage : vertexStages) {
    stage.use();
    for (const bool inWindow : {false, true}) {
      const std::string name = std::string(stage.name) + (inWindow ? ", glWindowPos" : ", glRasterPos");
      const auto place = [inWindow] { inWindow ? glWindowPos2i(32, 32) : glRasterPos2f(0, 0); };
      const auto expectTexel = [&](const char* after) {
        float reported[4];
        glGetFloatv(GL_CURRENT_RASTER_TEXTURE_COORDS, reported);
        EXPECT_EQ(reported[0], s) << name << after;
        EXPECT_EQ(reported[1], t) << name << after;
        expectImages({50, 70, 0}, name + after);
      };
      glEnable(rectangle);
      glBindTexture(rectangle, wide);
      glRectf(-1, -1, 1, 1);
      expect({50, 70, 0}, name + ", polygon");
      place();
      expectTexel("");
      glBindTexture(rectangle, high);
      expectTexel(", another size");
      glDisable(rectangle);
      place();
      glEnable(rectangle);
      expectTexel(", enabled later");

      float values[2 * 12];  // of a bitmap and a point: token, position, colour, coordinates
      glFeedbackBuffer(GLsizei(std::size(values)), GL_3D_COLOR_TEXTURE, values);
      glRenderMode(GL_FEEDBACK);
      glBitmap(0, 0, 0, 0, 0, 0, nullptr);
      glBegin(GL_POINTS), glVertex2f(0, 0), glEnd();
      glRenderMode(GL_RENDER);
      EXPECT_EQ(values[8], s) << name << ", bitmap in feedback";
      EXPECT_EQ(values[20], s) << name << ", point in feedback";
    }
  }
  glUseProgramObjectARB(0);
  glRasterPos2f(0, 0);
  useProgram(GL_FRAGMENT_PROGRAM_ARB, "!!ARBfp1.0\nMUL result.color, fragment.texcoord, 0.1;\nEND");
  expectImages({136, 187, 0}, "fragment program");
}

TEST_F(ImageCoordinates, SelectTheFaceOfACubeMap) {
  for (unsigned face = 0; face < 6; ++face) {  // the left half of each face is dark
    std::uint8_t texels[4 * 4 * 3];
    for (unsigned i = 0; i < sizeof texels; ++i)
      texels[i] = std::uint8_t((face + 1) >> i % 3 & 1 ? i / 3 % 4 < 2 ? 100 : 200 : 0);
    glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGB8, 4, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, texels);
  }
  sampleNearest(GL_TEXTURE_CUBE_MAP);
  glEnable(GL_TEXTURE_CUBE_MAP);
  const float directions[][3] = {{1, .2f, -.4f}, {-1, .2f, .4f}, {.4f, 1, .2f},
                                 {.4f, -1, .2f}, {.4f, .2f, 1},  {-.4f, .2f, -1}};
  for (int face = 0; face < 6; ++face) {
    glTexCoord3fv(directions[face]);
    glWindowPos2i(32, 32);
    const auto channel = [face](int i) { return (face + 1) >> i & 1 ? 200 : 0; };
    expectImages({channel(0), channel(1), channel(2)}, "face " + std::to_string(face));
  }
}

}  // namespace
