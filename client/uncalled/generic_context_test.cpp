#include <gtest/gtest.h>

#include "client/context/entry/device.h"
#include "client/context/entry/gl_modes.h"
#include "client/dispatch/inactive_hooks.h"
#include "client/testing/test_context.h"

namespace {

TEST(GenericContext, CanBeCreatedAndDestroyed) {
  TestContext test;
  GLModes modes{};
  modes.colorIndexMode = 1;
  ContextRecord* ctx = __glCoreCreateContext(&test->imports, &modes);
  ASSERT_NE(ctx, nullptr);
  EXPECT_EQ(ctx->misc.visual.colorIndexMode, 1);
  EXPECT_EQ(ctx->exports.destroy(ctx), 1);

  ContextImports noMemory = test->imports;
  noMemory.calloc = [](size_t, size_t) -> void* { return nullptr; };
  EXPECT_EQ(__glCoreCreateContext(&noMemory, &modes), nullptr);
}

}  // namespace
