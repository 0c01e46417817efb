// Sets of pixels as boxes: what of a window shows, and what a graphics context lets through.
#pragma once
#include <vector>

namespace xserver {

struct Box {
  int x1 = 0, y1 = 0, x2 = 0, y2 = 0;  // the upper bounds lie outside
  bool empty() const { return x1 >= x2 || y1 >= y2; }
  bool operator==(const Box&) const = default;
};

Box intersect(const Box& a, const Box& b);

// The boxes lie in bands: sorted by y1, all boxes of a band share y1 and y2, and within a band they are sorted by x1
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

// The boxes of a region whose contents come from (dx, dy) before it, so that none overwrites what a later one copies.
std::vector<Box> inCopyOrder(const Region& target, int dx, int dy);

}  // namespace xserver
