// Triangles that bulge as their normals say, on every road.
#define GL_GLEXT_PROTOTYPES
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "client/core/gl_zox.h"
#include "client/on_machine/program.h"

namespace {

constexpr int size = 96;
using Vector = std::array<double, 3>;

Vector operator+(const Vector& a, const Vector& b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2]}; }
Vector operator*(double f, const Vector& a) { return {f * a[0], f * a[1], f * a[2]}; }
double dot(const Vector& a, const Vector& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

constexpr Vector corners[] = {{-0.9, -0.8, 0}, {0.9, -0.8, 0}, {0, 0.9, 0}};
// Leaning outwards: the surface between them rises.
constexpr Vector outwards[] = {{-0.48, -0.36, 0.8}, {0.48, -0.36, 0.8}, {0, 0.6, 0.8}};
constexpr Vector aside[] = {{0.6, 0, 0.8}, {0.6, 0, 0.8}, {0.6, 0, 0.8}};

// The middle of the cubic patch: its corners, each edge's points and the centre point, by the extension's formulas.
Vector middle(const Vector (&normals)[3]) {
  Vector edges = {}, sum = {};
  for (int i = 0; i < 3; ++i) {
    sum = sum + corners[i];
    for (int j = 0; j < 3; ++j) {
      if (i == j) continue;
      const double height = dot(corners[j] + -1 * corners[i], normals[i]);
      edges = edges + 1 / 3.0 * (2 * corners[i] + corners[j] + -height * normals[i]);
    }
  }
  const Vector center = 1 / 6.0 * edges + 0.5 * (1 / 6.0 * edges + -1 / 3.0 * sum);
  return 1 / 27.0 * (sum + 3 * edges + 6 * center);
}

struct Road {
  const char *option, *value;
  bool arrays;
};

class CurvedTriangles : public testing::TestWithParam<Road> {
 protected:
  CurvedTriangles() {
    setenv(GetParam().option, GetParam().value, 1);
    context = program.createContext();
    unsetenv(GetParam().option);
    EXPECT_TRUE(glXMakeCurrent(program.display, window, context));
    const auto* names = reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS));
    offered = std::strstr(names, "GL_ZOX_pn_triangles");
    seti = reinterpret_cast<decltype(seti)>(address("glPNTrianglesiZOX"));
    setf = reinterpret_cast<decltype(setf)>(address("glPNTrianglesfZOX"));
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_PN_TRIANGLES_ZOX);
    EXPECT_EQ(glGetError(), offered ? GLenum{GL_NO_ERROR} : GLenum{GL_INVALID_ENUM});
  }
  static void (*address(const char* name))() { return glXGetProcAddressARB(reinterpret_cast<const GLubyte*>(name)); }

  void draw(const Vector (&normals)[3], GLenum mode = GL_TRIANGLES) const {
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    if (GetParam().arrays) {
      glVertexPointer(3, GL_DOUBLE, 0, corners);
      glNormalPointer(GL_DOUBLE, 0, normals);
      glEnableClientState(GL_VERTEX_ARRAY);
      glEnableClientState(GL_NORMAL_ARRAY);
      glDrawArrays(mode, 0, 3);
      return;
    }
    glBegin(mode);
    for (int i = 0; i < 3; ++i) {
      glNormal3dv(normals[i].data());
      glVertex3dv(corners[i].data());
    }
    glEnd();
  }
  static double heightAt(double x, double y) {
    float depth = 0;
    glReadPixels(pixel(x), pixel(y), 1, 1, GL_DEPTH_COMPONENT, GL_FLOAT, &depth);
    return 2 * double{depth} - 1;
  }
  static int redAt(double x, double y) {
    GLubyte rgba[4];
    glReadPixels(pixel(x), pixel(y), 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
    return rgba[0];
  }
  static int pixel(double x) { return static_cast<int>((x + 1) / 2 * size); }

  const Program program{{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24}};
  const Window window = program.createWindow(size, size);
  GLXContext context = nullptr;
  bool offered = false;
  void (*seti)(GLenum, GLint) = nullptr;
  void (*setf)(GLenum, GLfloat) = nullptr;
};

INSTANTIATE_TEST_SUITE_P(, CurvedTriangles,
                         testing::Values(Road{"lnx_HardwareTransform", "1", false},
                                         Road{"lnx_HardwareTransform", "1", true},
                                         Road{"lnx_HardwareTransform", "0", false},
                                         Road{"lnx_SoftwareRendering", "1", true}));

TEST_P(CurvedTriangles, bulgeAsTheirNormalsSay) {
  if (!offered) return;
  const Vector top = middle(outwards);
  ASSERT_GT(top[2], 0.1);
  for (const GLenum mode : {GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN}) {
    for (const int level : {2, 5}) {  // the middle is one of their vertices
      seti(GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, level);
      draw(outwards, mode);
      EXPECT_NEAR(heightAt(top[0], top[1]), top[2], 0.02) << mode << " " << level;
    }
  }
  // Coarser ones cut through the surface, and without curves it is a plane.
  seti(GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, 1);
  draw(outwards);
  const double coarse = heightAt(top[0], top[1]);
  EXPECT_LT(coarse, top[2] - 0.02);
  EXPECT_GT(coarse, 0.05);
  seti(GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, 0);
  draw(outwards);
  EXPECT_NEAR(heightAt(top[0], top[1]), 0, 0.01);
  seti(GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, 5);
  seti(GL_PN_TRIANGLES_POINT_MODE_ZOX, GL_PN_TRIANGLES_POINT_MODE_LINEAR_ZOX);
  draw(outwards);
  EXPECT_NEAR(heightAt(top[0], top[1]), 0, 0.01);
  seti(GL_PN_TRIANGLES_POINT_MODE_ZOX, GL_PN_TRIANGLES_POINT_MODE_CUBIC_ZOX);
  glDisable(GL_PN_TRIANGLES_ZOX);
  draw(outwards);
  EXPECT_NEAR(heightAt(top[0], top[1]), 0, 0.01);
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

// Normals that lean along an edge at both ends: the surface goes down and up again, and is level in between.
TEST_P(CurvedTriangles, areLitByNormalsOfTheirOwn) {
  if (!offered) return;
  const float position[] = {0, 0, 1, 0}, white[] = {1, 1, 1, 1}, black[] = {0, 0, 0, 1};
  glEnable(GL_LIGHTING);
  glEnable(GL_LIGHT0);
  glLightfv(GL_LIGHT0, GL_POSITION, position);
  glLightModelfv(GL_LIGHT_MODEL_AMBIENT, black);
  glMaterialfv(GL_FRONT_AND_BACK, GL_DIFFUSE, white);
  glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT, black);
  seti(GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, 7);
  seti(GL_PN_TRIANGLES_POINT_MODE_ZOX, GL_PN_TRIANGLES_POINT_MODE_LINEAR_ZOX);
  draw(aside);
  EXPECT_NEAR(redAt(0, -0.77), 255, 8);
  EXPECT_NEAR(redAt(-0.85, -0.77), 0.8 * 255, 14);
  seti(GL_PN_TRIANGLES_NORMAL_MODE_ZOX, GL_PN_TRIANGLES_NORMAL_MODE_LINEAR_ZOX);
  draw(aside);
  EXPECT_NEAR(redAt(0, -0.77), 0.8 * 255, 3);
}

TEST_P(CurvedTriangles, answerForTheirState) {
  if (!offered) return;
  const auto stateOf = [](GLenum name) {
    GLfloat value = -1;
    glGetFloatv(name, &value);
    return value;
  };
  EXPECT_EQ(stateOf(GL_MAX_PN_TRIANGLES_TESSELATION_LEVEL_ZOX), 7);
  EXPECT_EQ(stateOf(GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX), 1);
  constexpr float nan = std::numeric_limits<float>::quiet_NaN();
  const struct {
    GLenum name;
    float value, then;
    GLenum error;
  } cases[] = {
      {GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, 2.9f, 2.9f, GL_NO_ERROR},
      {GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, 7.01f, 2.9f, GL_INVALID_VALUE},
      {GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, -0.5f, 2.9f, GL_INVALID_VALUE},
      {GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, nan, 2.9f, GL_INVALID_VALUE},
      {GL_PN_TRIANGLES_POINT_MODE_ZOX, 34805.7f, GL_PN_TRIANGLES_POINT_MODE_LINEAR_ZOX, GL_NO_ERROR},
      {GL_PN_TRIANGLES_POINT_MODE_ZOX, GL_PN_TRIANGLES_NORMAL_MODE_LINEAR_ZOX, GL_PN_TRIANGLES_POINT_MODE_LINEAR_ZOX,
       GL_INVALID_ENUM},
      {GL_PN_TRIANGLES_NORMAL_MODE_ZOX, nan, GL_PN_TRIANGLES_NORMAL_MODE_QUADRATIC_ZOX, GL_INVALID_ENUM},
      {GL_MAX_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, 3, 7, GL_INVALID_ENUM},
  };
  for (const auto& test : cases) {
    setf(test.name, test.value);
    EXPECT_EQ(glGetError(), test.error) << test.name << " " << test.value;
    EXPECT_EQ(stateOf(test.name), test.then) << test.name << " " << test.value;
  }
  glBegin(GL_TRIANGLES);
  seti(GL_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, 4);
  glEnd();
  EXPECT_EQ(glGetError(), GLenum{GL_INVALID_OPERATION});
}

}  // namespace
