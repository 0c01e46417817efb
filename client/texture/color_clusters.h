// Groups the texels of a compressed block by colour.
#pragma once

#include <array>
#include <cstdint>

struct BlockTexel {
  std::uint16_t r, g, b, a;
};
using TexelBlock = std::array<BlockTexel, 16>;
using TexelDistances = std::array<std::array<int, 16>, 16>;  // between colours, squared

struct ColorClusters {
  std::array<int, 16> label;  // per texel: first texel of its cluster
  int count;
  int nextDistance;  // thresholds up to this one give the same clusters
};

TexelDistances distancesOf(const TexelBlock& block);
// Each texel joins the cluster whose first texel is nearest, if the distance is below `threshold`.
ColorClusters clusterByDistance(const TexelDistances& distances, int threshold);
// Uses the smallest multiple of 4 as threshold that gives at most `wanted` clusters.
ColorClusters clusterColors(const TexelBlock& block, int wanted);
