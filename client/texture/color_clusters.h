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
  std::array<int, 16> label;  // of each texel: the first one of its cluster
  int count;
  int nextDistance;  // up to this one a larger threshold changes nothing
};

TexelDistances distancesOf(const TexelBlock& block);
// Texels that are nearer than `threshold` come together.
ColorClusters joinNearer(const TexelDistances& distances, int threshold);
// With the first multiple of 4 as threshold that leaves no more than `wanted` clusters.
ColorClusters clusterColors(const TexelBlock& block, int wanted);
