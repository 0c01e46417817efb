#include <gtest/gtest.h>

#include "client/context/chip/packets.h"
#include "client/testing/test_context.h"

namespace {

template <std::size_t n>
void expectValue(const float (&value)[n], std::initializer_list<float> expected) {
  const float* at = value;
  for (const float part : expected) EXPECT_FLOAT_EQ(*at++, part);
}

TEST(DeferredState, ReadsValuesBackFromPackets) {
  TestContext context;
  CurrentAttributes& current = context->attribs.current;
  const auto words = [](float a, float b, float c) {
    return std::array{std::bit_cast<std::uint32_t>(a), std::bit_cast<std::uint32_t>(b),
                      std::bit_cast<std::uint32_t>(c)};
  };
  const auto [x, y, z] = words(0.25f, 0.5f, 0.75f);
  std::uint32_t bytes[] = {0x927, 0xFF8000FF}, floats[] = {0x20918, x, y, z}, normal[] = {0x2123, x, y, z};
  std::uint32_t pair[] = {0x108E8 + 4 * 3, x, y}, triple[] = {0x208E8 + 4 * 5, x, y, z};

  current.lastColorPacket = bytes;
  current.lastNormalPacket = normal;
  current.lastTexCoordPacket[3] = pair;
  current.lastTexCoordPacket[5] = triple;
  current.lastTexCoordPacket[4] = pair;  // written for another unit
  current.texCoord[4][0] = 9;
  EXPECT_EQ(__TavikUpdateDeferredState(context.get()), 16);
  expectValue(current.color, {1, 0, 128 / 255.0f, 1});
  expectValue(current.streamNormal[0], {0.25f, 0.5f, 0.75f, 0});
  expectValue(current.texCoord[3], {0.25f, 0.5f, 0, 1});
  expectValue(current.texCoord[5], {0.25f, 0.5f, 0.75f, 1});
  expectValue(current.texCoord[4], {9});

  current.lastColorPacket = floats;
  __TavikUpdateDeferredState(context.get());
  expectValue(current.color, {0.25f, 0.5f, 0.75f, 1});

  // A packet is read only once: its command buffer may have been submitted since.
  bytes[1] = floats[1] = pair[1] = 0;
  __TavikUpdateDeferredState(context.get());
  expectValue(current.color, {0.25f});
  expectValue(current.texCoord[3], {0.25f});
}

}  // namespace
