// Boxes around what lists draw, and where they lie to the view volume.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "client/context/dlist/dlist_state.h"
#include "client/context/vertex/matrix.h"

// The least and the greatest value for each axis. An empty one is inside out.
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

// In the present state, which must not change while it is asked.
class ViewVolume {
 public:
  explicit ViewVolume(const ContextRecord* ctx);

  // Which sides of the volume some of the points lie behind, and which all do. What cannot be compared lies behind all
  // of them, and behind none.
  struct Sides {
    std::uint32_t some = 0, all = ~0u;
  };
  void look(const float point[3], Sides& sides) const;
  // False: vertices do not go where the matrices take them.
  bool isKnown() const { return known_; }
  ListBox find(const ListBounds& bounds) const;

 private:
  const ContextRecord* ctx_;
  bool known_;
  Matrix toClip_;
  // What is wider than a point can be seen from behind the side.
  float reach_[3];
};

extern "C" {}
