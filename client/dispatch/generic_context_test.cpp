#include <gtest/gtest.h>

#include "client/dispatch/inactive_hooks.h"
#include "client/entry/device.h"
#include "client/entry/gl_modes.h"
#include "client/testing/test_context.h"

namespace {

TEST(GenericContext, isMadeAndGoes) {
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

TEST(PageTableEntries, areRuledOutByTheFirstContext) {
  const DeviceRecord saved = *__glDevice;
  __glDevice->pageTableWord = 0;
  __glDevice->options = __glDevice->options2 = ~0u & ~DEVICE_NO_REFERENCES;
  EXPECT_EQ(__glZOXInitializePTE(nullptr), 0);
  EXPECT_EQ(__glDevice->pageTableWord, ~0u);
  EXPECT_EQ(__glDevice->options, ~0u & ~DEVICE_NO_REFERENCES & ~DEVICE_BIT_4);
  EXPECT_EQ(__glDevice->options2, ~0u);
  __glDevice->options2 = 0;
  EXPECT_EQ(__glZOXInitializePTE(nullptr), 0);
  EXPECT_EQ(__glDevice->options2, 0u);
  *__glDevice = saved;
}

}  // namespace
