// Lines, arcs and polygons as the pixels they cover. Whole coordinates are pixel centres; a pixel belongs to a shape
// when its centre lies inside, or on the left or upper edge.
#pragma once
#include <vector>

#include "platform/xserver/records.h"

namespace xserver {

struct Point {
  double x, y;
};

struct Path {
  std::vector<Point> points;
  bool closed = false;
  bool smooth = false;  // the points approximate a curve: the join style does not apply
};

// Only lines of pixels that cross `view` are worked out.
std::vector<Box> fillPolygon(const std::vector<Point>& points, uint8_t rule, const Box& view);

// The same pixels, each once, as far as they lie in the view.
std::vector<Box> withoutOverlap(const std::vector<Box>& boxes, const Box& view);

// The set pixels of a bitmap that has one byte, 0 or 1, for each.
std::vector<Box> runsOf(const uint8_t* bitmap, int width, int height, size_t stride);

// An arc inside the rectangle, angles in 64ths of a degree, counter-clockwise from three o'clock.
Path arcPath(const xArc& arc);

// What a line along the path covers. `gaps` gets the other dashes of a double-dashed line.
void strokePath(const Path& path, const Gc& gc, const Box& view, std::vector<Box>& line, std::vector<Box>& gaps);

}  // namespace xserver
