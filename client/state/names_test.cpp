#include "client/context/state/names.h"

#include <gtest/gtest.h>

#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"

namespace {

struct Names : testing::Test {
  TestContext test;
  ContextRecord* ctx = test.get();
  NameArray* names = __glNamesNewArray(ctx, NAMES_OCCLUSION_QUERIES);
  ~Names() override { __glNamesReleaseArray(ctx, names); }

  QueryRecord* bind(GLuint name) {
    auto* query = static_cast<QueryRecord*>(ctx->imports.calloc(1, sizeof(QueryRecord)));
    if (__glNamesNewData(ctx, names, name, query)) return query;
    ctx->imports.free(query);
    return nullptr;
  }
  GLuint generate() {
    GLuint name = 0;
    __glNamesGenNames(ctx, names, 1, &name);
    return name;
  }
};

TEST_F(Names, ReturnsTheLowestFreeName) {
  for (GLuint i = 1; i <= 5; ++i) EXPECT_EQ(generate(), i);
  for (GLuint i = 1; i <= 5; ++i) EXPECT_TRUE(bind(i));
  EXPECT_FALSE(bind(3));
  __glNamesDeleteName(ctx, names, 2);
  EXPECT_EQ(generate(), 2u);
  EXPECT_EQ(generate(), 6u);
}

TEST_F(Names, LargeNamesShareBuckets) {
  for (GLuint i = 0; i < 9; ++i) EXPECT_TRUE(bind(5000 + i * directNameCount));
  for (GLuint i = 0; i < 9; ++i) EXPECT_TRUE(__glNamesIsName(ctx, names, 5000 + i * directNameCount));
  EXPECT_FALSE(__glNamesIsName(ctx, names, 5000 + 9 * directNameCount));
  __glNamesDeleteName(ctx, names, 5000);
  EXPECT_FALSE(__glNamesIsName(ctx, names, 5000));
  EXPECT_TRUE(bind(5000 + 9 * directNameCount));
}

// The name is free at once, and the object is freed with its last reference.
TEST_F(Names, DeletedObjectsLiveUntilTheirLastReference) {
  static int freed;
  freed = 0;
  ctx->chip.freeQuery = [](ContextRecord*, QueryRecord*) { ++freed; };
  bind(1);
  auto* held = static_cast<QueryRecord*>(__glNamesLockData(names, 1));
  __glNamesDeleteName(ctx, names, 1);
  EXPECT_FALSE(__glNamesIsName(ctx, names, 1));
  EXPECT_EQ(freed, 0);
  EXPECT_TRUE(bind(1));
  __glNamesUnlockData(ctx, held);
  EXPECT_EQ(freed, 1);
}

TEST(Queries, BothFamiliesShareOneCounter) {
  TestContext test;
  static std::uint32_t samples;
  static int reads;
  samples = 7, reads = 0;
  test->chip.getQuery = [](ContextRecord*, QueryRecord*) { return ++reads, samples; };
  const auto error = [&test] { return std::exchange(test->misc.error, 0); };

  __glim_BeginQueryARB(GL_SAMPLES_PASSED, 3);
  __glim_BeginOcclusionQueryNV(0);
  EXPECT_EQ(error(), GLenum(GL_INVALID_OPERATION));
  GLuint result = 0;
  __glim_GetQueryObjectuivARB(3, GL_QUERY_RESULT, &result);
  EXPECT_EQ(error(), GLenum(GL_INVALID_OPERATION));
  __glim_EndQueryARB(GL_SAMPLES_PASSED);
  __glim_GetQueryObjectuivARB(3, GL_QUERY_RESULT, &result);
  EXPECT_EQ(result, 7u);
  EXPECT_EQ(error(), GLenum(GL_NO_ERROR));

  __glim_BeginOcclusionQueryNV(0);
  __glim_EndOcclusionQueryNV();
  __glim_EndOcclusionQueryNV();
  EXPECT_EQ(error(), GLenum(GL_INVALID_OPERATION));
  __glim_BeginOcclusionQueryNV(0);  // reads the result that was not asked for
  EXPECT_EQ(reads, 2);
  __glFreeOcclusionQuery(test.get());
}

}  // namespace
