#include <gtest/gtest.h>

#include "client/context/context.h"
#include "client/context/entry/blit.h"
#include "client/testing/test_context.h"

namespace {

// Packets that read the current buffer may be emitted after a submission, so it gets the timestamp of the next one.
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
