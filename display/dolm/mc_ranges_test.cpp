#include <gtest/gtest.h>

#include "display/dolm/memory_sizing.h"

namespace {

constexpr std::uint32_t MiB = 1 << 20;

TEST(AddressRanges, AllocatesRanges) {
  enum : std::uint32_t { anywhere = 0, prefer = RANGE_PREFER_START, only = RANGE_ONLY_START };
  DolmContext context{};
  const struct {
    DolmRange request;
    std::uint32_t flags, result, start;
  } steps[] = {
      {{5, 0, MiB, MiB}, anywhere, DOLM_TOO_SMALL},
      {{1, 0, 0, MiB}, anywhere, DOLM_TOO_SMALL},
      {{1, 0xE0000000, 128 * MiB, MiB}, only, 0, 0xE0000000},
      {{1, 0, MiB, MiB}, anywhere, DOLM_RANGE_PRESENT},
      {{2, 0, 16 * MiB, MiB}, anywhere, 0, 0xE8000000},          // above the frame buffer
      {{3, 0xE7000000, 16 * MiB, MiB}, only, DOLM_RANGE_TAKEN},  // overlaps
      {{3, 0x10000800, MiB, MiB}, only, DOLM_RANGE_TAKEN},       // not aligned
      {{3, 0xFFF00000, 2 * MiB, MiB}, only, DOLM_RANGE_TAKEN},   // beyond the end
      {{3, 0xE0000000, 400 * MiB, MiB}, prefer, 0, 0xC7000000},  // no space above
      {{4, 0xFFF00000, MiB, 0}, prefer, 0, 0xFFF00000},          // up to the very end, no alignment
      {{0, 0, 0xF0000000, 1}, anywhere, DOLM_FAILURE},           // too large
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(&step - steps);
    DolmRange range = step.request;
    ASSERT_EQ(ReserveMCAddressRange(&context, &range, step.flags), step.result);
    if (step.result) continue;
    DolmRange found;
    EXPECT_EQ(range.start, step.start);
    EXPECT_EQ(QueryMCAddressRange(&context, &found, range.id), 0u);
    EXPECT_EQ(found.start, step.start);
  }
  for (int i = 0; i < 3; i++) EXPECT_GT(context.ranges[i].start, context.ranges[i + 1].start);
  DolmRange range;
  EXPECT_EQ(QueryMCAddressRange(&context, &range, 0), std::uint32_t{DOLM_RANGE_ABSENT});
  EXPECT_EQ(QueryMCAddressRange(&context, &range, 5), std::uint32_t{DOLM_TOO_SMALL});
}

TEST(AddressRanges, AllocatesFromTheTop) {
  DolmContext context{};
  DolmRange range = {2, 0, 16 * MiB, MiB};
  EXPECT_EQ(ReserveMCAddressRange(&context, &range, 0), 0u);
  EXPECT_EQ(range.start, 0xFF000000u);
}

}  // namespace
