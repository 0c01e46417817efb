// Regions: sets of pixels as boxes, for the visible parts of windows and the clips of graphics contexts.
#pragma once
#include <vector>

namespace xserver {

struct Box {
  int x1 = 0, y1 = 0, x2 = 0, y2 = 0;  // x2 and y2 are exclusive
  bool empty() const { return x1 >= x2 || y1 >= y2; }
  bool operator==(const Box&) const = default;
};

Box intersect(const Box& a, const Box& b);

// The boxes are in bands: sorted by y1, all boxes of a band share y1 and y2, and within a band they are sorted by x1
// and do not touch. Equal sets have equal boxes.
struct Region {
  std::vector<Box> boxes;

  Region() = default;
  explicit Region(const Box& box) {
    if (!box.empty()) boxes.push_back(box);
  }
  // The boxes may overlap and come in any order.
  explicit Region(const std::vector<Box>& any);

  bool empty() const { return boxes.empty(); }
  long area() const;
  Box bounds() const;
  bool contains(int x, int y) const;
  bool operator==(const Region&) const = default;
};

Region unite(const Region& a, const Region& b);
Region intersect(const Region& a, const Region& b);
Region subtract(const Region& a, const Region& b);
Region moved(Region region, int dx, int dy);

// The boxes of `target` in an order for copying from (dx, dy) before them: none overwrites the source of a later one.
std::vector<Box> inCopyOrder(const Region& target, int dx, int dy);

}  // namespace xserver
