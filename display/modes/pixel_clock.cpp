#include "display/modes/pixel_clock.h"

#include "display/pieces.h"

namespace {
// Post dividers and their codes, in the order in which they are tried.
constexpr PostDivider first[] = {{1, 0}, {2, 1}, {4, 2}, {8, 3}, {3, 4}, {16, 5}, {6, 6}, {12, 7}};
constexpr PostDivider second[] = {{1, 0}, {2, 1}, {4, 2}, {8, 3}, {3, 4}, {6, 6}, {12, 7}};
constexpr PostDivider panel[] = {{2, 1}, {4, 2}, {8, 3}, {6, 6}, {12, 7}, {16, 5}};
}  // namespace

const std::span<const PostDivider> firstPostDividers = first, secondPostDividers = second, panelPostDividers = panel;

PixelClock findPixelClock(int kilohertz, std::span<const PostDivider> table, const PllParameters& pll) {
  auto frequency = static_cast<std::uint64_t>(kilohertz / 1000.0 * 100.0);
  if (frequency > pll.maximum) frequency = pll.maximum;
  if (frequency * 12 < pll.minimum) frequency = pll.minimum / 12;
  // If no post divider fits, the output is the clock itself.
  PixelClock clock = {static_cast<std::uint32_t>(frequency), static_cast<std::uint32_t>(frequency), 0, 1, 0};
  for (const PostDivider& row : table) {
    const std::uint64_t output = row.divider * frequency;
    if (output < pll.minimum || output > pll.maximum) continue;
    clock.output = static_cast<std::uint32_t>(output);
    clock.postDivider = row.divider;
    clock.code = row.code;
    break;
  }
  clock.feedback = (pll.divider * clock.output + pll.reference / 2u) / pll.reference;
  return clock;
}
