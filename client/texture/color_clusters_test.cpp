#include "client/texture/color_clusters.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// Reference that tries all thresholds, which takes up to a second for a texture.
ColorClusters clusterSlowly(const TexelBlock& block, int wanted) {
  const TexelDistances distances = distancesOf(block);
  for (int threshold = 0;; threshold += 4)
    if (const ColorClusters clusters = clusterByDistance(distances, threshold); clusters.count <= wanted)
      return clusters;
}

TEST(ColorClusters, UseTheSmallestSufficientThreshold) {
  std::mt19937 random(1);
  for (int i = 0; i < 2000; ++i) {
    const unsigned range = 1u << random() % 9, base = random() % (257 - range);
    const auto channel = [&] { return static_cast<std::uint16_t>(base + random() % range); };
    TexelBlock block;
    for (BlockTexel& texel : block) texel = {channel(), channel(), channel(), 255};
    for (const int wanted : {3, 4})
      ASSERT_EQ(clusterColors(block, wanted).label, clusterSlowly(block, wanted).label) << i << ", " << wanted;
  }
}

}  // namespace
