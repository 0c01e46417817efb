// Occlusion queries return the right count, whatever happens between glBeginQuery and glEndQuery.
#include <functional>

#include "client/on_machine/fragments.h"

namespace {

class Queries : public Fragments {
 protected:
  PFNGLGENQUERIESARBPROC genQueries = find<PFNGLGENQUERIESARBPROC>("glGenQueriesARB");
  PFNGLDELETEQUERIESARBPROC deleteQueries = find<PFNGLDELETEQUERIESARBPROC>("glDeleteQueriesARB");
  PFNGLBEGINQUERYARBPROC beginQuery = find<PFNGLBEGINQUERYARBPROC>("glBeginQueryARB");
  PFNGLENDQUERYARBPROC endQuery = find<PFNGLENDQUERYARBPROC>("glEndQueryARB");
  PFNGLGETQUERYOBJECTUIVARBPROC getQueryObject = find<PFNGLGETQUERYOBJECTUIVARBPROC>("glGetQueryObjectuivARB");
  GLuint query = 0;

  Queries() { genQueries(1, &query); }

  void rectangle(int x0, int y0, int x1, int y1, float z = 0) const {
    glBegin(GL_QUADS);
    for (const auto& [x, y] : {std::pair{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}) glVertex3f(float(x), float(y), z);
    glEnd();
  }
  GLuint result(GLuint of) const {
    GLuint samples = ~0u;
    getQueryObject(of, GL_QUERY_RESULT_ARB, &samples);
    return samples;
  }
  GLuint count(const std::function<void()>& draw) const {
    beginQuery(GL_SAMPLES_PASSED_ARB, query);
    draw();
    endQuery(GL_SAMPLES_PASSED_ARB);
    return result(query);
  }
};

TEST_F(Queries, CountFragmentsThatPassAllTests) {
  const struct {
    const char* what;
    GLuint samples;
    std::function<void()> draw;
  } cases[] = {
      {"nothing", 0, [] {}},
      {"the depth test off", 100, [&] { rectangle(0, 0, 10, 10); }},
      {"two rectangles", 200, [&] { rectangle(0, 0, 10, 10), rectangle(5, 5, 15, 15); }},
      {"behind what is there", 60,
       [&] {
         glEnable(GL_DEPTH_TEST);
         rectangle(0, 0, 10, 4, 0.5f);
         rectangle(0, 0, 10, 6, -0.5f);  // 40 of them are hidden
       }},
      {"no colour, no depths", 100,
       [&] {
         glColorMask(0, 0, 0, 0), glDepthMask(0);
         rectangle(0, 0, 10, 10, 0.75f);
         glColorMask(1, 1, 1, 1), glDepthMask(1);
       }},
      {"scissored", 6,
       [&] {
         glEnable(GL_SCISSOR_TEST), glScissor(1, 2, 2, 3);
         rectangle(0, 0, 10, 10, 0.75f);
         glDisable(GL_SCISSOR_TEST);
       }},
      {"alpha that fails", 100,
       [&] {
         glEnable(GL_ALPHA_TEST), glAlphaFunc(GL_GREATER, 0.5f), glDisable(GL_DEPTH_TEST);
         glColor4f(1, 1, 1, 0.25f), rectangle(0, 0, 10, 10);
         glColor4f(1, 1, 1, 0.75f), rectangle(0, 0, 10, 10);
         glDisable(GL_ALPHA_TEST);
       }},
      {"clears", 100,
       [&] {
         rectangle(0, 0, 10, 10);
         glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
       }},
      {"blending that changes nothing", 100,
       [&] {
         glEnable(GL_BLEND), glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
         glColor4f(1, 1, 1, 0), rectangle(0, 0, 10, 10);
         glDisable(GL_BLEND);
       }},
  };
  const GLXContext chip = glXGetCurrentContext();
  glClear(GL_DEPTH_BUFFER_BIT);
  for (const auto& one : cases) EXPECT_EQ(count(one.draw), one.samples) << one.what;

  glXMakeCurrent(program.display, window, program.createContext("lnx_SoftwareRendering", "1"));
  glMatrixMode(GL_PROJECTION);
  glOrtho(0, size, 0, size, -1, 1);
  glClear(GL_DEPTH_BUFFER_BIT);
  for (const auto& one : cases) EXPECT_EQ(count(one.draw), one.samples) << one.what << ", in software";
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  glXMakeCurrent(program.display, window, chip);
}

TEST_F(Queries, ContinueAcrossBuffersAndContexts) {
  const GLXContext mine = glXGetCurrentContext(), other = program.createContext();
  const Window elsewhere = program.createWindow(size, size, 90, 7);
  beginQuery(GL_SAMPLES_PASSED_ARB, query);
  for (int part = 0; part < 20; ++part) {  // more parts than a query has records
    rectangle(0, 0, 10, 10);
    if (part % 5) {
      glFlush();
      continue;
    }
    glXMakeCurrent(program.display, elsewhere, other);
    rectangle(-1, -1, 1, 1);
    glXMakeCurrent(program.display, window, mine);
  }
  glBegin(GL_QUADS);  // and more vertices than a buffer holds
  for (int i = 0; i < 20000; ++i)
    for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) glVertex2i(x, y);
  glEnd();
  endQuery(GL_SAMPLES_PASSED_ARB);
  EXPECT_EQ(result(query), 2000u + 20000u);
}

TEST_F(Queries, CountOnlyVisiblePixels) {
  // Nine rectangles of the window stay visible, more than the chip clips to at once.
  for (int i = 0; i < 4; ++i) program.createWindow(8, 8, 5 + 8 + 12 * i, 7 + 4 + 14 * i);
  glXSwapBuffers(program.display, window);  // the driver updates its clip rectangles
  glDrawBuffer(GL_FRONT);
  EXPECT_EQ(count([&] { quad(); }), GLuint{size * size - 4 * 64});
  GLuint queries[2];
  genQueries(2, queries);
  for (int i = 0; i < 2; ++i) {
    beginQuery(GL_SAMPLES_PASSED_ARB, queries[i]);
    quad();
    if (i) quad();
    endQuery(GL_SAMPLES_PASSED_ARB);
  }
  for (const GLuint i : {1u, 0u}) EXPECT_EQ(result(queries[i]), (i + 1) * (size * size - 4 * 64));
}

TEST_F(Queries, BecomeAvailable) {
  GLuint many[300];  // several in flight, and slots that are reused
  for (const int round : {1, 2}) {
    genQueries(300, many);
    for (int i = 0; i < 300; ++i) {
      beginQuery(GL_SAMPLES_PASSED_ARB, many[i]);
      rectangle(0, 0, round, i % 60);
      endQuery(GL_SAMPLES_PASSED_ARB);
    }
    for (GLuint available = 0; !available;) getQueryObject(many[299], GL_QUERY_RESULT_AVAILABLE_ARB, &available);
    for (int i = round - 1; i < 300; i += 2) ASSERT_EQ(result(many[i]), GLuint(round * (i % 60))) << i;
    deleteQueries(300, many);
  }
}

TEST_F(Queries, RunBesideAnOcclusionTest) {
  constexpr GLenum test = 0x8165, testResult = 0x8166;
  const auto seen = [&] {
    GLboolean value = 2;
    glGetBooleanv(testResult, &value);
    return value;
  };
  glEnable(test);
  EXPECT_EQ(seen(), GL_FALSE);
  EXPECT_EQ(count([&] { rectangle(0, 0, 3, 3); }), 9u);
  EXPECT_EQ(seen(), GL_TRUE);
  EXPECT_EQ(seen(), GL_FALSE);
  rectangle(0, 0, 3, 3);
  glDisable(test);
  EXPECT_EQ(seen(), GL_TRUE);
}

}  // namespace
