#include "client/texture/color_clusters.h"

#include <algorithm>
#include <climits>

namespace {

int square(int v) { return v * v; }

constexpr int thresholdBeyond(int distance) { return distance / 4 * 4 + 4; }

// Lower bound of the threshold: texels can only join earlier ones, and all but `wanted` texels must do so.
int minJoinDistance(const TexelDistances& distances, int wanted) {
  std::array<int, 15> nearest;
  for (std::size_t i = 1; i < 16; i++) nearest[i - 1] = *std::min_element(&distances[i][0], &distances[i][i]);
  const auto last = nearest.begin() + 15 - wanted;
  std::nth_element(nearest.begin(), last, nearest.end());
  return *last;
}

}  // namespace

TexelDistances distancesOf(const TexelBlock& block) {
  TexelDistances distances;
  for (std::size_t i = 0; i < 16; i++)
    for (std::size_t j = 0; j < 16; j++)
      distances[i][j] =
          square(block[i].r - block[j].r) + square(block[i].g - block[j].g) + square(block[i].b - block[j].b);
  return distances;
}

ColorClusters clusterByDistance(const TexelDistances& distances, int threshold) {
  ColorClusters clusters{{}, 16, INT_MAX};
  for (int i = 0; i < 16; i++) clusters.label[std::size_t(i)] = i;
  for (int i = 0; i < 16; i++) {
    if (clusters.label[std::size_t(i)] != i) continue;
    const std::array<int, 16>& distance = distances[std::size_t(i)];
    for (int j = i + 1; j < 16; j++) {
      int& label = clusters.label[std::size_t(j)];
      if (distance[std::size_t(j)] >= threshold) {
        clusters.nextDistance = std::min(clusters.nextDistance, distance[std::size_t(j)]);
      } else if (label == j) {
        label = i;
        clusters.count--;
      } else if (distance[std::size_t(j)] < distances[std::size_t(label)][std::size_t(j)]) {
        label = i;
      }
    }
  }
  return clusters;
}

ColorClusters clusterColors(const TexelBlock& block, int wanted) {
  const TexelDistances distances = distancesOf(block);
  ColorClusters clusters = clusterByDistance(distances, thresholdBeyond(minJoinDistance(distances, wanted)));
  while (clusters.count > wanted) clusters = clusterByDistance(distances, thresholdBeyond(clusters.nextDistance));
  return clusters;
}
