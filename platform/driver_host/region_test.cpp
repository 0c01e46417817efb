#include "platform/driver_host/region.h"

#include <gtest/gtest.h>

#include <random>

namespace xserver {
namespace {

constexpr int size = 24;

Region random(std::mt19937& dice) {
  std::vector<Box> boxes(dice() % 8);
  for (Box& box : boxes) {
    int x = dice() % size, y = dice() % size;
    box = {x, y, x + int(dice() % 9), y + int(dice() % 9)};
  }
  return Region(boxes);
}

void expectCanonical(const Region& region) {
  for (size_t i = 1; i < region.boxes.size(); ++i) {
    const Box &last = region.boxes[i - 1], &box = region.boxes[i];
    if (box.y1 == last.y1)
      EXPECT_TRUE(box.y2 == last.y2 && box.x1 > last.x2);
    else
      EXPECT_GE(box.y1, last.y2);
  }
}

TEST(Region, CombinesPixelByPixel) {
  std::mt19937 dice(7);
  for (int round = 0; round < 300; ++round) {
    Region a = random(dice), b = random(dice);
    Region both = unite(a, b), common = intersect(a, b), rest = subtract(a, b);
    for (const Region* region : {&both, &common, &rest}) expectCanonical(*region);
    for (int y = 0; y < size + 9; ++y)
      for (int x = 0; x < size + 9; ++x) {
        bool inA = a.contains(x, y), inB = b.contains(x, y);
        ASSERT_EQ(both.contains(x, y), inA || inB);
        ASSERT_EQ(common.contains(x, y), inA && inB);
        ASSERT_EQ(rest.contains(x, y), inA && !inB);
      }
    EXPECT_EQ(both, unite(b, a));
    EXPECT_EQ(unite(common, rest), a);
  }
}

}  // namespace
}  // namespace xserver
