// Lines, arcs and polygons as the pixels that they cover. Integer coordinates are pixel centres. A pixel is covered if
// its centre is inside the shape, or on its left or upper edge.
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

// Only computes rows of pixels inside `view`.
std::vector<Box> fillPolygon(const std::vector<Point>& points, uint8_t rule, const Box& view);

// The pixels of all boxes inside `view`, each only once.
std::vector<Box> withoutOverlap(const std::vector<Box>& boxes, const Box& view);

// Runs of set pixels in a bitmap with one byte, 0 or 1, per pixel.
std::vector<Box> runsOf(const uint8_t* bitmap, int width, int height, size_t stride);

// An arc inside the rectangle, angles in 64ths of a degree, counter-clockwise from three o'clock.
Path arcPath(const xArc& arc);

// The pixels of a line along the path. `gaps` gets every second dash of a double-dashed line.
void strokePath(const Path& path, const Gc& gc, const Box& view, std::vector<Box>& line, std::vector<Box>& gaps);

}  // namespace xserver
