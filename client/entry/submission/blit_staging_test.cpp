#include <gtest/gtest.h>

#include "client/context/context.h"
#include "client/context/entry/blit.h"
#include "client/testing/test_context.h"

namespace {

// The packets that read the buffer in use may be written after a submission, so it belongs to the following one.
TEST(BlitStaging, BelongsToTheSubmissionThatReadsIt) {
  TestContext ctx;
  BlitStaging older{}, current{};
  current.next = &older;
  ctx->entry.staging = {.first = &current, .current = &current};
  __glZOXMarkAndReleaseBlitBuffers(ctx.get(), 5, 0);
  EXPECT_EQ(older.stamp, 5u);
  EXPECT_EQ(current.stamp, 0u);
  EXPECT_EQ(ctx->entry.staging.current, nullptr);
  __glZOXMarkAndReleaseBlitBuffers(ctx.get(), 6, 0);
  EXPECT_EQ(older.stamp, 5u);
  EXPECT_EQ(current.stamp, 6u);
  ctx->entry.staging = {};
}

}  // namespace
