// Putting colour into pixels: fills and images, through a clip region, by the sixteen ways in which new and old pixels
// combine.
#pragma once
#include "platform/xserver/planes.h"
#include "platform/xserver/server.h"

namespace xserver {

// Window backgrounds and borders. The origin is where a tile begins.
void paintFill(const Surface& surface, const Region& area, const Fill& fill, int originX, int originY);

// The drawable as a drawing request sees it through its graphics context.
Canvas canvasFor(Id drawable, const Gc& gc);

// Boxes in the drawable's coordinates, filled as the context says. Boxes that overlap are drawn as often as they come.
void fillBoxes(const Canvas& canvas, const Gc& gc, const std::vector<Box>& boxes);
void fillBoxes(const Canvas& canvas, uint32_t pixel, uint32_t planes, const std::vector<Box>& boxes);

// Whether drawing a pixel twice gives the same as drawing it once.
bool repeatable(const Gc& gc);

// An image of one 32-bit value a pixel, put at `to` (drawable coordinates).
struct Image {
  int width = 0, height = 0;
  std::vector<uint32_t> pixels;
  Image(int width, int height) : width(width), height(height), pixels(size_t(width) * size_t(height)) {}
  uint32_t* row(int y) { return &pixels[size_t(y) * size_t(width)]; }
  const uint32_t* row(int y) const { return &pixels[size_t(y) * size_t(width)]; }
};
void putImage(const Canvas& canvas, const Gc& gc, const Image& image, int x, int y);
Image readImage(const Surface& surface, const Box& area);  // the area lies on the surface

// Copies what lies (dx, dy) before the target's boxes into them.
void copyPixels(const Surface& surface, const Region& target, int dx, int dy);

inline bool isScreen(const Surface& surface) {
  return surface.pixels == server.screen.surface.pixels || (hasPlanes() && surface.pixels == planesPixels());
}

}  // namespace xserver
