#include "client/context/vertex/matrix_stacks.h"

#include <GL/gl.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>

#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"
#include "client/vertex/vertex_pipeline.h"

namespace {

struct MatrixStacks : testing::Test {
  TestContext test;
  MatrixStacks() {
    ContextProcTable& procs = test->procs;
    procs.pickMatrixProcs = __glGenericPickMatrixProcs;
    procs.pickInvTransposeProcs = __glGenericPickInvTransposeProcs;
    procs.pickVertexProcs = __glGenericPickVertexProcs;
    procs.normalize = __glNormalize;
    test->options.eyePosition = true;
    test->attribs.viewport.width = 640, test->attribs.viewport.height = 480;
    __glInitTransformState(test.get());
  }
  ~MatrixStacks() override { freeTransformState(test.get()); }
  Matrix& top() { return (*test->vertex.transform.currentStack->top)->matrix; }
  GLenum error() { return std::exchange(test->misc.error, 0); }
};

// Transforms that skip elements because of the matrix type must give the same results as the general one.
TEST_F(MatrixStacks, SpecialTypesTransformLikeGeneralOnes) {
  struct Case {
    const char* what;
    std::function<void()> build;
    int type;
  };
  const Case cases[] = {
      {"scale", [] { glScalef(2, 3, 4); }, MATRIX_2DNRW},
      {"translate", [] { glTranslated(1, 2, 3); }, MATRIX_2DNRW},
      {"about z", [] { glTranslatef(1, 2, 3), glRotatef(30, 0, 0, 1); }, MATRIX_2DW},
      {"about x", [] { glRotatef(30, 1, 0, 0), glScalef(2, 2, 2); }, MATRIX_W},
      {"perspective", [] { glFrustum(-1, 1, -1, 2, 1, 10), glTranslatef(0, 0, -3); }, MATRIX_GENERAL},
      {"ortho", [] { glOrtho(0, 640, 0, 480, 1, 2); }, MATRIX_2DNRW},
  };
  for (const Case& c : cases) {
    glLoadIdentity();
    c.build();
    const Matrix& matrix = top();
    EXPECT_EQ(matrix.type, c.type) << c.what;
    const float points[][4] = {{3, -2, 5, 1}, {3, -2, 5, 2}};
    for (const float* point : points) {
      float expected[4], result[4];
      __glXForm4(expected, point, &matrix);
      matrix.xf4(result, point, &matrix);
      for (int i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(result[i], expected[i]) << c.what;
    }
  }
}

TEST_F(MatrixStacks, MultiplyInGLOrder) {
  glTranslatef(10, 0, 0);
  glRotatef(90, 0, 0, 1);
  const float point[4] = {1, 0, 0, 1};
  float result[4];
  top().xf4(result, point, &top());
  EXPECT_NEAR(result[0], 10, 1e-6);
  EXPECT_NEAR(result[1], 1, 1e-6);

  const GLfloat rows[16] = {1, 0, 0, 5, 0, 1, 0, 6, 0, 0, 1, 7, 0, 0, 0, 1};
  __glim_LoadTransposeMatrixfARB(rows);
  EXPECT_EQ(top().m[12], 5);
  EXPECT_EQ(top().m[14], 7);
}

TEST_F(MatrixStacks, OverflowAndUnderflow) {
  for (GLenum mode : {GL_MODELVIEW, GL_PROJECTION, GL_TEXTURE, GL_COLOR, GL_MATRIX0_ARB + 3}) {
    glMatrixMode(mode);
    glPopMatrix();
    EXPECT_EQ(error(), GLenum(GL_STACK_UNDERFLOW));
    int pushes = 0;
    for (; !error(); ++pushes) glPushMatrix();
    EXPECT_EQ(pushes, mode == GL_MODELVIEW ? 32 : mode >= GL_MATRIX0_ARB ? 16 : 10);
  }
  glMatrixMode(GL_MODELVIEW2_ARB + 10);
  EXPECT_EQ(error(), GLenum(GL_INVALID_ENUM));
  test->attribs.texture.matrixUnit = 8;
  glMatrixMode(GL_TEXTURE);
  glLoadIdentity();
  EXPECT_EQ(error(), GLenum(GL_INVALID_OPERATION));
}

// The capability can be enabled after the matrix has been processed.
TEST_F(MatrixStacks, AlwaysComputeRescaleFactor) {
  glScalef(0.5f, 3, 0.25f);
  TransformRecord* const modelview = test->vertex.transform.modelview[0];
  __glComputeEyeInObject(test.get(), modelview);
  EXPECT_FLOAT_EQ(modelview->rescaleFactor, 0.25f);
}

// If the material changes inside a primitive, some vertices are lit before the others of their batch.
TEST_F(MatrixStacks, TransformSingleNormalsLikeBatches) {
  const GLfloat projective[16] = {1, 0, 0, 0.3f, 0, 1, 0, 0.2f, 0, 0, 1, 0.4f, 0, 0, 0, 1};
  glLoadMatrixf(projective);
  SoftwareVertex alone{}, batched{};
  for (SoftwareVertex* vertex : {&alone, &batched}) {
    std::ranges::copy(std::array{3.0f, 2.0f, 1.0f, 4.0f}, vertex->obj);
    std::ranges::copy(std::array{0.2f, 0.1f, 1.0f}, vertex->normal);
  }
  __glValidateVertex4(test.get(), &alone, VERTEX_NORMAL);
  VertexCacheRecord batch{.vertices = &batched, .processCount = 1};
  __glVCacheXformNormal_c(test.get(), &batch);
  for (int i = 0; i < 3; ++i) EXPECT_FLOAT_EQ(alone.normal[i], batched.normal[i]) << i;
  EXPECT_NE(alone.normal[0], 0.2f);
}

TEST_F(MatrixStacks, LightsAreKeptInEyeSpace) {
  glRotatef(90, 0, 0, 1);
  const float position[4] = {1, 0, 0, 1}, direction[3] = {1, 0, 0};
  glLightfv(GL_LIGHT1, GL_POSITION, position);
  glLightfv(GL_LIGHT1, GL_SPOT_DIRECTION, direction);
  glLoadIdentity();
  EXPECT_NEAR(test->attribs.lighting.lights[1].eyePosition[1], 1, 1e-6);
  EXPECT_NEAR(test->vertex.lighting.lights[1].spotDirection[1], 1, 1e-5);
}

}  // namespace
