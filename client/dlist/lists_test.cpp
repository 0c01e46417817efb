#include <gtest/gtest.h>

#include <random>
#include <set>
#include <thread>

#include "client/context/dlist/name_space.h"
#include "client/dlist/lookup_cache.h"
#include "client/testing/test_context.h"

namespace {

// Commands of all kinds, with every form of record.
void manyCommands() {
  glColor3ub(255, 128, 0);
  glNormal3s(0, 0, 32767);
  glTexCoord2i(3, -7);
  glMultiTexCoord3fARB(GL_TEXTURE1, 1, 2, 3);
  glMultiTexCoord2dARB(GL_TEXTURE0, 0.25, 0.5);
  glSecondaryColor3fEXT(0.1f, 0.2f, 0.3f);
  glFogCoorddEXT(2.5);
  glEdgeFlag(GL_FALSE);
  glLineWidth(3);
  glLineStipple(4, 0xABCD);
  glColorMask(GL_TRUE, GL_FALSE, GL_TRUE, GL_FALSE);
  glDepthMask(GL_FALSE);
  glClearDepth(0.3);
  glDepthRange(0.1, 0.7);
  glSampleCoverageARB(0.5f, GL_TRUE);
  glFogi(GL_FOG_MODE, GL_LINEAR);
  const float fogColor[] = {0.1f, 0.2f, 0.3f, 0.4f};
  glFogfv(GL_FOG_COLOR, fogColor);
  const double plane[] = {1, 2, 3, 4.5};
  glClipPlane(GL_CLIP_PLANE1, plane);
  const float position[] = {1, 2, 3, 0};
  glLightfv(GL_LIGHT3, GL_POSITION, position);
  glLighti(GL_LIGHT3, GL_SPOT_EXPONENT, 12);
  glMaterialf(GL_FRONT, GL_SHININESS, 77);
  glMatrixMode(GL_PROJECTION);
  glFrustum(-1, 1, -2, 2, 1, 10);
  glMatrixMode(GL_MODELVIEW);
  glRotated(30, 1, 0, 0);
  glTranslatef(1, 2, 3);
  glPushMatrix();
  glScalef(2, 2, 2);
  glPopMatrix();
  glEnable(GL_BLEND);
  glBlendFunc(GL_SRC_ALPHA, GL_ONE);
  glStencilFunc(GL_GREATER, 5, 0xF0);
  glPushAttrib(GL_VIEWPORT_BIT);
  glViewport(1, 2, 3, 4);
  glPopAttrib();
  glListBase(9);
}

std::vector<double> whatGlSays() {
  std::vector<double> values;
  for (const GLenum name : {GL_CURRENT_COLOR,
                            GL_CURRENT_NORMAL,
                            GL_CURRENT_TEXTURE_COORDS,
                            GL_CURRENT_SECONDARY_COLOR,
                            GL_CURRENT_FOG_COORD,
                            GL_EDGE_FLAG,
                            GL_LINE_WIDTH,
                            GL_LINE_STIPPLE_PATTERN,
                            GL_LINE_STIPPLE_REPEAT,
                            GL_COLOR_WRITEMASK,
                            GL_DEPTH_WRITEMASK,
                            GL_DEPTH_CLEAR_VALUE,
                            GL_DEPTH_RANGE,
                            GL_SAMPLE_COVERAGE_VALUE,
                            GL_SAMPLE_COVERAGE_INVERT,
                            GL_FOG_MODE,
                            GL_FOG_COLOR,
                            GL_MATRIX_MODE,
                            GL_PROJECTION_MATRIX,
                            GL_MODELVIEW_MATRIX,
                            GL_MODELVIEW_STACK_DEPTH,
                            GL_BLEND,
                            GL_BLEND_SRC,
                            GL_BLEND_DST,
                            GL_STENCIL_FUNC,
                            GL_STENCIL_REF,
                            GL_STENCIL_VALUE_MASK,
                            GL_VIEWPORT,
                            GL_RED_SCALE,
                            GL_LIST_BASE}) {
    double answer[16] = {};
    glGetDoublev(name, answer);
    values.insert(values.end(), answer, answer + 16);
  }
  double plane[4];
  glGetClipPlane(GL_CLIP_PLANE1, plane);
  values.insert(values.end(), plane, plane + 4);
  float light[5];
  glGetLightfv(GL_LIGHT3, GL_POSITION, light);
  glGetLightfv(GL_LIGHT3, GL_SPOT_EXPONENT, light + 4);
  values.insert(values.end(), light, light + 5);
  return values;
}

struct Lists : testing::Test {
  WholeContext context;
};

}  // namespace

TEST_F(Lists, HaveTheEffectOfTheirCommands) {
  manyCommands();
  const std::vector<double> directly = whatGlSays();
  EXPECT_EQ(context.error(), GLenum{GL_NO_ERROR});

  WholeContext other;
  const std::vector<double> before = whatGlSays();
  EXPECT_NE(before, directly);
  glNewList(5, GL_COMPILE);
  manyCommands();
  glEndList();
  EXPECT_EQ(whatGlSays(), before);  // nothing has happened yet
  glCallList(5);
  EXPECT_EQ(whatGlSays(), directly);
  EXPECT_EQ(other.error(), GLenum{GL_NO_ERROR});
}

TEST_F(Lists, CompileAndExecute) {
  glNewList(1, GL_COMPILE_AND_EXECUTE);
  GLint mode = 0;
  glGetIntegerv(GL_LIST_MODE, &mode);
  EXPECT_EQ(mode, GL_COMPILE_AND_EXECUTE);
  manyCommands();
  glEndList();
  const std::vector<double> first = whatGlSays();
  WholeContext other;
  manyCommands();
  EXPECT_EQ(whatGlSays(), first);
}

TEST_F(Lists, RaiseErrorsOnExecution) {
  glNewList(1, GL_COMPILE);
  glCullFace(0x1234);
  glMaterialf(GL_FRONT, GL_AMBIENT, 1);  // a vector's name
  glCallLists(-1, GL_BYTE, nullptr);
  glEndList();
  EXPECT_EQ(context.error(), GLenum{GL_NO_ERROR});
  glCallList(1);
  EXPECT_EQ(context.error(), GLenum{GL_INVALID_ENUM});
}

TEST_F(Lists, GenListsReturnsUnusedNames) {
  EXPECT_EQ(glGenLists(0), 0u);
  EXPECT_EQ(glGenLists(3), 1u);
  EXPECT_EQ(glGenLists(2), 4u);
  glDeleteLists(2, 2);
  EXPECT_TRUE(glIsList(1) && !glIsList(2) && !glIsList(3) && glIsList(4));
  EXPECT_EQ(glGenLists(3), 6u);  // the gap is too small
  EXPECT_EQ(glGenLists(2), 2u);
  glNewList(50, GL_COMPILE);
  glEndList();
  EXPECT_TRUE(glIsList(50) && !glIsList(49) && !glIsList(51));
  glDeleteLists(0, 0x7FFFFFFF);
  EXPECT_FALSE(glIsList(50));
  EXPECT_EQ(glGenLists(1), 1u);
  EXPECT_EQ(context.error(), GLenum{GL_NO_ERROR});
  EXPECT_EQ(glGenLists(-1), 0u);
  EXPECT_EQ(context.error(), GLenum{GL_INVALID_VALUE});
}

TEST_F(Lists, NamesMatchAReferenceSet) {
  std::mt19937 random(1);
  std::set<GLuint> used;
  const auto below = [&random](unsigned limit) { return GLuint(random() % limit); };
  for (int step = 0; step < 2000; ++step) {
    const GLuint count = 1 + below(6), name = 1 + below(60);
    if (const GLuint kind = below(3); kind == 0) {
      if (used.size() > 60) continue;
      const GLuint first = glGenLists(GLsizei(count));
      ASSERT_TRUE(first);
      for (GLuint i = first; i < first + count; ++i) ASSERT_TRUE(used.insert(i).second) << i;
    } else if (kind == 1) {
      glDeleteLists(name, GLsizei(count));
      used.erase(used.lower_bound(name), used.lower_bound(name + count));
    } else {
      glNewList(name, GL_COMPILE);
      glEndList();
      used.insert(name);
    }
    for (GLuint i = 1; i < 80; ++i) ASSERT_EQ(glIsList(i), used.contains(i)) << "step " << step << ", list " << i;
  }
}

TEST_F(Lists, FreeUnusedBlockSpace) {
  for (GLuint i = 1; i <= 2000; ++i) {
    glNewList(i, GL_COMPILE);
    glLineWidth(2);
    glEndList();
  }
  EXPECT_LT(context->lists.space->heap->total, 2u << 20);
}

TEST_F(Lists, LookupWithHashCollisions) {
  for (GLuint i = 0; i < 20; ++i) {  // all in one hash chain of the initial table
    glNewList(7 + i * 1024, GL_COMPILE);
    for (int step = 0; step < 5000; ++step) glLineWidth(static_cast<float>(i + 1));
    glEndList();
  }
  for (GLuint i = 0; i < 20; ++i) {
    glCallList(7 + i * 1024);
    GLfloat width = 0;
    glGetFloatv(GL_LINE_WIDTH, &width);
    EXPECT_EQ(width, static_cast<float>(i + 1));
  }
}

TEST_F(Lists, NestSixtyFourDeep) {
  glNewList(1, GL_COMPILE);
  glTranslatef(1, 0, 0);
  glCallList(1);
  glEndList();
  glCallList(1);
  GLfloat matrix[16];
  glGetFloatv(GL_MODELVIEW_MATRIX, matrix);
  EXPECT_EQ(matrix[12], 64);
  EXPECT_EQ(context.error(), GLenum{GL_NO_ERROR});
}

TEST_F(Lists, CallListsAcceptsAllTypes) {
  for (GLuint name = 11; name < 14; ++name) {
    glNewList(name, GL_COMPILE);
    glTranslatef(name == 11, name == 12, name == 13);
    glEndList();
  }
  glListBase(10);
  const GLubyte pairs[] = {0, 1, 0, 2, 0, 3};
  const GLfloat numbers[] = {2.7f};
  const GLbyte bytes[] = {3, -100};
  glNewList(20, GL_COMPILE);
  glCallLists(3, GL_2_BYTES, pairs);
  glEndList();
  glCallLists(1, GL_FLOAT, numbers);
  glCallLists(2, GL_BYTE, bytes);
  glCallList(20);
  GLfloat matrix[16];
  glGetFloatv(GL_MODELVIEW_MATRIX, matrix);
  EXPECT_EQ(matrix[12], 1);
  EXPECT_EQ(matrix[13], 2);
  EXPECT_EQ(matrix[14], 2);
}

// While some contexts run and replace lists, others delete them.
TEST_F(Lists, AreSharedByThreads) {
  constexpr int threads = 4;
  std::vector<std::thread> all;
  for (int t = 0; t < threads; ++t)
    all.emplace_back([&, t] {
      WholeContext own;
      __glShareDlist(own.get(), context.get());
      for (GLuint i = 0; i < 400; ++i) {
        const GLuint name = 1 + i % 7;
        if (t % 2) {
          glNewList(name, GL_COMPILE);
          glCallList(name % 7 + 1);
          for (int step = 0; step < 2000; ++step) glLineWidth(2);
          glEndList();
        } else if (i % 5 == 0) {
          glDeleteLists(name, 1);
        } else {
          glCallList(name);
        }
      }
      EXPECT_EQ(own.error(), GLenum{GL_NO_ERROR});
    });
  for (std::thread& thread : all) thread.join();
}

TEST_F(Lists, LookupCacheReplaysTheLastFrame) {
  for (GLuint name = 1; name < 4; ++name) {
    glNewList(name, GL_COMPILE);
    glLineWidth(static_cast<float>(name));
    glEndList();
  }
  const auto frame = [&] {
    __glZOXTCLResetDLCache(context.get());
    for (const GLuint name : {3u, 1u, 2u}) {
      glCallList(name);
      GLfloat width = 0;
      glGetFloatv(GL_LINE_WIDTH, &width);
      EXPECT_EQ(width, static_cast<float>(name));
    }
  };
  for (int i = 0; i < 5; ++i) frame();
  EXPECT_EQ(context->lists.cache.phase, ListLookupCache::REPLAYING);
  glDeleteLists(1, 1);
  EXPECT_EQ(context->lists.cache.phase, ListLookupCache::OFF);
  glCallList(1);
}
