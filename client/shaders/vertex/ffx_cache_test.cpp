#include "client/shaders/vertex/ffx_cache.h"

#include <gtest/gtest.h>

#include <cstring>

#include "client/shaders/vertex/ffx.h"
#include "client/testing/test_context.h"

namespace {

struct FixedFunctionCache : testing::Test {
  ~FixedFunctionCache() override {
    __ZOXTCLFFXFreeHashTable(context.get());
    context->imports.free(cache.buckets);
  }
  static FfxProgramKey key(std::uint32_t word0, std::uint32_t word1 = 0, std::uint16_t light = 0) {
    std::uint32_t words[12] = {word0, word1};
    FfxProgramKey key;
    std::memcpy(&key, words, sizeof key);
    key.lights[0] = light;
    return key;
  }
  FfxCacheEntry* add(const FfxProgramKey& key, FfxConstantMap* map = nullptr, std::uint32_t constants = 0) {
    return __ZOXTCLFFXAddCachedProgram(context.get(), &key, FFX_StartProgram(context.get(), FFX_HARDWARE, 0), 1, 1,
                                       constants, map, 0);
  }
  FfxCacheEntry* find(const FfxProgramKey& key) { return __ZOXTCLFFXFindCachedProgram(context.get(), &key); }

  TestContext context;
  FfxProgramCache& cache = context->vertexPrograms.ffx.cache;
};

TEST_F(FixedFunctionCache, GrowsWithItsChains) {
  context->misc.enables.depthOnlyRendering = false;
  // The first hash does not look at the second word.
  for (std::uint32_t i = 0; i < 5; ++i) add(key(0, i));
  EXPECT_FALSE(cache.strongHash);
  EXPECT_FALSE(find(key(0, 5)));
  EXPECT_TRUE(cache.strongHash);
  EXPECT_EQ(cache.bucketCount, 5u);
  for (std::uint32_t i = 5; i < 200; ++i) {
    EXPECT_FALSE(find(key(0, i)));
    add(key(0, i));
  }
  EXPECT_EQ(cache.bucketCount, 2142u);
  for (std::uint32_t i = 0; i < 200; ++i) {
    FfxCacheEntry* entry = find(key(0, i));
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->serial, i);
  }
  cache.current = find(key(0, 3));
  __ZOXTCLFFXFreeHashTable(context.get());
  EXPECT_FALSE(cache.current);
  EXPECT_FALSE(find(key(0, 3)));
}

// Programs that have never asked for lights do not compare them.
TEST_F(FixedFunctionCache, ShortKeys) {
  FfxCacheEntry* plain = add(key(1));
  EXPECT_EQ(find(key(1, 0, 7)), plain);
  context->misc.enables.depthOnlyRendering = false;
  EXPECT_FALSE(find(key(1, 0, 7)));
}

TEST_F(FixedFunctionCache, EmptiesItselfInTheEnd) {
  cache.current = add(key(1));
  cache.sinceFlush = 1'000'001;
  EXPECT_EQ(add(key(2))->serial, 0u);
  EXPECT_FALSE(find(key(1)));
  EXPECT_FALSE(cache.current);
}

TEST_F(FixedFunctionCache, OneMatrixNeedsNoBuffer) {
  for (const std::uint32_t count : {1u, 2u}) {
    FfxConstantMap* map = __ZOXTCLFFXAllocConstantMap(context.get());
    map->count = count;
    map->entries[1].kind = FFX_K_FOG;
    const FfxCacheEntry* entry = add(key(count), map, 4 * count);
    EXPECT_EQ(entry->onlyMvp, count == 1);
    EXPECT_EQ(entry->constants == nullptr, count == 1);
  }
}

TEST_F(FixedFunctionCache, WithoutMemoryThereIsNoEntry) {
  FfxProgram* program = FFX_StartProgram(context.get(), FFX_HARDWARE, 0);
  const FfxProgramKey any = key(1);
  const auto allocate = std::exchange(context->imports.malloc, [](std::size_t) -> void* { return nullptr; });
  EXPECT_FALSE(__ZOXTCLFFXAddCachedProgram(context.get(), &any, program, 1, 1, 0, nullptr, 0));
  EXPECT_FALSE(FFX_StartProgram(context.get(), FFX_HARDWARE, 0));
  context->imports.malloc = allocate;
  EXPECT_FALSE(FFX_StartProgram(context.get(), 2, 0));
}

}  // namespace
