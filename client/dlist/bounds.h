// Bounding boxes of what lists draw, and their test against the view volume.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "client/context/dlist/dlist_state.h"
#include "client/context/vertex/matrix.h"

// Minimum and maximum for each axis. In an empty box the minimum exceeds the maximum.
struct ListBounds {
  float axis[3][2] = {{HUGE_VALF, -HUGE_VALF}, {HUGE_VALF, -HUGE_VALF}, {HUGE_VALF, -HUGE_VALF}};

  void add(const float point[3]) {
    for (int i = 0; i < 3; ++i) {
      axis[i][0] = std::min(axis[i][0], point[i]);
      axis[i][1] = std::max(axis[i][1], point[i]);
    }
  }
  void add(const ListBounds& other) {
    for (int i = 0; i < 3; ++i) {
      axis[i][0] = std::min(axis[i][0], other.axis[i][0]);
      axis[i][1] = std::max(axis[i][1], other.axis[i][1]);
    }
  }
  float extent(int i) const { return axis[i][1] - axis[i][0]; }
  std::array<float, 3> corner(int number) const {
    return {axis[0][number & 1], axis[1][number >> 1 & 1], axis[2][number >> 2 & 1]};
  }
};

// View volume of the current state, which must not change while this object is used.
class ViewVolume {
 public:
  explicit ViewVolume(const ContextRecord* ctx);

  // Planes that some of the points are outside of, and planes that all of them are outside of. A NaN is outside for
  // `some`, but not for `all`.
  struct Sides {
    std::uint32_t some = 0, all = ~0u;
  };
  void look(const float point[3], Sides& sides) const;
  // False: the positions do not follow from the matrices alone, so nothing can be culled.
  bool isKnown() const { return known_; }
  ListBox find(const ListBounds& bounds) const;

 private:
  const ContextRecord* ctx_;
  bool known_;
  Matrix toClip_;
  // Extent of the volume for culling: wide points and lines are visible from outside.
  float reach_[3];
};
