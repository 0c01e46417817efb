// Fills, images and copies, clipped to a region. Fills and images support the 16 raster operations.
#pragma once
#include "platform/xserver/planes.h"
#include "platform/xserver/server.h"

namespace xserver {

// Paints window backgrounds and borders. (originX, originY): the tile's origin.
void paintFill(const Surface& surface, const Region& area, const Fill& fill, int originX, int originY);

// The drawable's surface, with the region to which this graphics context can draw.
Canvas canvasFor(Id drawable, const Gc& gc);

// Fills boxes in drawable coordinates. Where boxes overlap, pixels are drawn several times.
void fillBoxes(const Canvas& canvas, const Gc& gc, const std::vector<Box>& boxes);
void fillBoxes(const Canvas& canvas, uint32_t pixel, uint32_t planes, const std::vector<Box>& boxes);

// Does drawing a pixel twice give the same result as drawing it once?
bool isIdempotent(const Gc& gc);

// An image with 32 bits per pixel. putImage() takes its position in drawable coordinates.
struct Image {
  int width = 0, height = 0;
  std::vector<uint32_t> pixels;
  Image(int width, int height) : width(width), height(height), pixels(size_t(width) * size_t(height)) {}
  uint32_t* row(int y) { return &pixels[size_t(y) * size_t(width)]; }
  const uint32_t* row(int y) const { return &pixels[size_t(y) * size_t(width)]; }
};
void putImage(const Canvas& canvas, const Gc& gc, const Image& image, int x, int y);
Image readImage(const Surface& surface, const Box& area);  // `area` must be inside the surface

// Copies pixels of the surface by (dx, dy). `target`: the destination.
void copyPixels(const Surface& surface, const Region& target, int dx, int dy);

inline bool isScreen(const Surface& surface) {
  return surface.pixels == server.screen.surface.pixels || (hasPlanes() && surface.pixels == planesPixels());
}

}  // namespace xserver
