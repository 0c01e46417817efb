#include "client/shaders/vertex/ffx_cache.h"

#include <gtest/gtest.h>

#include "client/shaders/vertex/ffx.h"
#include "client/testing/test_context.h"

namespace {

struct FixedFunctionCache : testing::Test {
  ~FixedFunctionCache() override { __ZOXTCLFFXFreeHashTable(context.get()); }
  static FfxVertexState state(std::uint32_t sets, std::uint32_t parts = 0) {
    FfxVertexState state = {};
    state.textureOutputs = static_cast<std::uint8_t>(sets);
    state.parts = static_cast<std::uint8_t>(parts);
    return state;
  }
  FfxCacheEntry* add(const FfxVertexState& state, FfxConstantMap* map = nullptr, std::uint32_t constants = 0) {
    return __ZOXTCLFFXAddCachedProgram(context.get(), &state, FFX_StartProgram(context.get(), FFX_HARDWARE, state), 1,
                                       1, constants, map, 0);
  }
  FfxCacheEntry* find(const FfxVertexState& state) { return __ZOXTCLFFXFindCachedProgram(context.get(), &state); }

  TestContext context;
  FfxProgramCache& cache = context->vertexPrograms.ffx.cache;
};

TEST_F(FixedFunctionCache, FindsTheProgramOfEachState) {
  for (std::uint32_t i = 0; i < 200; ++i) {
    EXPECT_FALSE(find(state(0, i)));
    add(state(0, i));
  }
  for (std::uint32_t i = 0; i < 200; ++i) {
    FfxCacheEntry* entry = find(state(0, i));
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->serial, i);
  }
  cache.current = find(state(0, 3));
  __ZOXTCLFFXFreeHashTable(context.get());
  EXPECT_FALSE(cache.current);
  EXPECT_FALSE(find(state(0, 3)));
}

TEST_F(FixedFunctionCache, FlushesWhenFull) {
  cache.current = add(state(1));
  cache.sinceFlush = 1'000'001;
  EXPECT_EQ(add(state(2))->serial, 0u);
  EXPECT_FALSE(find(state(1)));
  EXPECT_FALSE(cache.current);
}

TEST_F(FixedFunctionCache, MvpAloneNeedsNoConstantBuffer) {
  for (const std::uint32_t count : {1u, 2u}) {
    FfxConstantMap* map = __ZOXTCLFFXAllocConstantMap(context.get());
    map->count = count;
    map->entries[1].kind = FFX_K_FOG;
    const FfxCacheEntry* entry = add(state(count), map, 4 * count);
    EXPECT_EQ(entry->onlyMvp, count == 1);
    EXPECT_EQ(entry->constants == nullptr, count == 1);
  }
}

TEST_F(FixedFunctionCache, OutOfMemoryAddsNoEntry) {
  FfxProgram* program = FFX_StartProgram(context.get(), FFX_HARDWARE, state(1));
  const FfxVertexState any = state(1);
  const auto allocate = std::exchange(context->imports.malloc, [](std::size_t) -> void* { return nullptr; });
  EXPECT_FALSE(__ZOXTCLFFXAddCachedProgram(context.get(), &any, program, 1, 1, 0, nullptr, 0));
  EXPECT_FALSE(FFX_StartProgram(context.get(), FFX_HARDWARE, state(1)));
  context->imports.malloc = allocate;
  EXPECT_FALSE(FFX_StartProgram(context.get(), 2, any));
}

}  // namespace
