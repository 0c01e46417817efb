#include "platform/xserver/paint.h"

#include <algorithm>
#include <optional>

#include "platform/xserver/direct.h"
#include "platform/xserver/display.h"
#include "platform/xserver/picture.h"

namespace xserver {
namespace {

int wrap(int value, int size) {
  int rest = value % size;
  return rest < 0 ? rest + size : rest;
}

// The code of a raster operation is its truth table: bit 0 is the result for new = old = 1, and so on.
struct Combine {
  uint32_t both, onlyNew, onlyOld, neither, planes;
  Combine(uint8_t function, uint32_t planes)
      : both(function & 1 ? ~0u : 0),
        onlyNew(function & 2 ? ~0u : 0),
        onlyOld(function & 4 ? ~0u : 0),
        neither(function & 8 ? ~0u : 0),
        planes(planes) {}
  uint32_t operator()(uint32_t fresh, uint32_t old) const {
    uint32_t result =
        (both & fresh & old) | (onlyNew & fresh & ~old) | (onlyOld & ~fresh & old) | (neither & ~fresh & ~old);
    return (result & planes) | (old & ~planes);
  }
};

template <class Pixel>
struct Row {
  Pixel* pixels;
  uint32_t read(int x) const { return pixels[x]; }
  void write(int x, uint32_t value) const { pixels[x] = Pixel(value); }
};

// Calls draw(row) with the row's pixel type, so that the inner loops are compiled for it.
template <class Draw>
void withRow(const Surface& surface, int y, Draw draw) {
  uint8_t* start = surface.at(0, y);
  switch (surface.bytes()) {
    case 1:
      return draw(Row<uint8_t>{start});
    case 2:
      return draw(Row<uint16_t>{reinterpret_cast<uint16_t*>(start)});
    default:
      return draw(Row<uint32_t>{reinterpret_cast<uint32_t*>(start)});
  }
}

struct Paint {
  uint8_t function = GXcopy;
  uint32_t planes = ~0u;
  uint8_t style = FillSolid;
  uint32_t foreground = 0, background = 0;
  const Surface* pattern = nullptr;
  int originX = 0, originY = 0;  // in surface coordinates
};

void fill(const Surface& surface, const Box& box, const Paint& paint) {
  uint32_t all = depthMask(surface.depth);
  Combine combine(paint.function, paint.planes & all);
  bool plain = paint.function == GXcopy && (paint.planes & all) == all;
  for (int y = box.y1; y < box.y2; ++y)
    withRow(surface, y, [&](auto row) {
      if (paint.style == FillSolid) {
        uint32_t pixel = paint.foreground & all;
        for (int x = box.x1; x < box.x2; ++x) row.write(x, plain ? pixel : combine(pixel, row.read(x)));
        return;
      }
      const Surface& pattern = *paint.pattern;
      int patternY = wrap(y - paint.originY, pattern.height);
      int at = wrap(box.x1 - paint.originX, pattern.width);
      for (int x = box.x1; x < box.x2; ++x, at = at + 1 == pattern.width ? 0 : at + 1) {
        uint32_t pixel = readPixel(pattern, at, patternY);
        if (paint.style != FillTiled) {
          if (!pixel && paint.style == FillStippled) continue;
          pixel = (pixel ? paint.foreground : paint.background) & all;
        }
        row.write(x, combine(pixel, row.read(x)));
      }
    });
}

// The 8x8 pattern for the card's engine. Empty: it has more than two colours, or does not repeat every 8 pixels.
std::optional<CardPattern> patternOf(const Paint& paint, uint32_t all) {
  constexpr int side = 8;
  const Surface& source = *paint.pattern;
  const auto repeats = [](int size) { return size % side == 0 || side % size == 0; };
  if (!repeats(source.width) || !repeats(source.height)) return {};
  const bool tiled = paint.style == FillTiled;
  const uint32_t first = tiled ? readPixel(source, 0, 0) & all : 0;
  uint32_t other = first;
  CardPattern pattern{{0, 0}, 0, 0, paint.originX, paint.originY};
  for (int y = 0; y < std::max(source.height, side); ++y)
    for (int x = 0; x < std::max(source.width, side); ++x) {
      const uint32_t pixel = readPixel(source, x % source.width, y % source.height) & (tiled ? all : 1);
      if (pixel != first && other == first) other = pixel;
      if (pixel != first && pixel != other) return {};
      uint32_t& row = pattern.rows[y % side / 4];
      const uint32_t bit = 1u << (y % 4 * side + x % side);
      if (x < side && y < side)
        row |= pixel != first ? bit : 0;
      else if ((pixel != first) != bool(row & bit))
        return {};
    }
  pattern.foreground = int(tiled ? other : paint.foreground & all);
  pattern.background = tiled                               ? int(first)
                       : paint.style == FillOpaqueStippled ? int(paint.background & all)
                                                           : transparentBackground;
  return pattern;
}

bool fillPartsOnCard(const Surface& surface, const std::vector<Box>& parts, const Paint& paint) {
  const uint32_t all = depthMask(surface.depth), planes = (paint.planes & all) == all ? ~0u : paint.planes & all;
  // The card takes long for each box, even a small one. But before the CPU can draw, it has to wait for the card.
  constexpr long waiting = 2000, worthwhile = 100;  // both as the number of pixels that the CPU draws in that time
  long pixels = 0;
  for (const Box& part : parts) pixels += long(part.x2 - part.x1) * (part.y2 - part.y1);
  if (pixels + waiting < worthwhile * long(parts.size())) return false;
  if (paint.style == FillSolid) return fillOnCard(parts, paint.foreground & all, paint.function, planes);
  const std::optional<CardPattern> pattern = patternOf(paint, all);
  return pattern && fillPatternOnCard(parts, *pattern, paint.function, planes);
}

void fillParts(const Surface& surface, const std::vector<Box>& parts, const Paint& paint) {
  if (parts.empty()) return;
  if (isScreen(surface)) {
    selectLayer(surface);
    if (fillPartsOnCard(surface, parts, paint)) return;
    waitForChip();
  }
  for (const Box& part : parts) fill(surface, part, paint);
}

void fillClipped(const Canvas& canvas, const Paint& paint, const std::vector<Box>& boxes) {
  Box bounds = canvas.clip.bounds();
  std::vector<Box> parts;
  for (const Box& box : boxes) {
    Box at = intersect(Box{box.x1 + canvas.x, box.y1 + canvas.y, box.x2 + canvas.x, box.y2 + canvas.y}, bounds);
    if (at.empty()) continue;
    for (const Box& open : canvas.clip.boxes) {
      if (open.y1 >= at.y2) break;
      Box part = intersect(at, open);
      if (!part.empty()) parts.push_back(part);
    }
  }
  fillParts(canvas.surface, parts, paint);
}

}  // namespace

void paintFill(const Surface& surface, const Region& area, const Fill& source, int originX, int originY) {
  if (source.source == Fill::Nothing || source.source == Fill::Parent || area.empty()) return;
  Paint paint;
  paint.foreground = source.pixel;
  if (source.source == Fill::Tile) {
    paint.style = FillTiled;
    paint.pattern = &source.tile->surface;
    paint.originX = originX;
    paint.originY = originY;
  }
  fillParts(surface, area.boxes, paint);
}

Canvas canvasFor(Id drawable, const Gc& gc) {
  Canvas canvas;
  if (auto pixmap = findOrNull<Pixmap>(drawable)) {
    canvas.surface = pixmap->surface;
    canvas.width = pixmap->surface.width;
    canvas.height = pixmap->surface.height;
    canvas.clip = Region(pixmap->surface.bounds());
  } else {
    auto window = findOrNull<Window>(drawable);
    check(window != nullptr, BadDrawable, drawable);
    check(!window->inputOnly, BadMatch, drawable);
    canvas.surface = surfaceOf(*window);
    canvas.x = window->place.x;
    canvas.y = window->place.y;
    canvas.window = window.get();
    canvas.width = window->width;
    canvas.height = window->height;
    if (window->place.viewable)
      canvas.clip = gc.subwindowMode == IncludeInferiors ? window->place.inside : window->place.clip;
  }
  check(gc.depth == canvas.surface.depth, BadMatch, drawable);
  if (gc.clipped) canvas.clip = intersect(canvas.clip, moved(gc.clip, canvas.x + gc.clipX, canvas.y + gc.clipY));
  if (canvas.window && !canvas.clip.empty()) notePainting();
  return canvas;
}

bool isIdempotent(const Gc& gc) {
  // With these, drawing again does not change the result.
  return gc.function == GXclear || gc.function == GXcopy || gc.function == GXcopyInverted || gc.function == GXset ||
         gc.function == GXnoop || gc.function == GXand || gc.function == GXor;
}

void fillBoxes(const Canvas& canvas, const Gc& gc, const std::vector<Box>& boxes) {
  Paint paint{gc.function, gc.planes, gc.fillStyle, gc.foreground, gc.background};
  if (gc.fillStyle == FillTiled) paint.pattern = gc.tile ? &gc.tile->surface : nullptr;
  if (gc.fillStyle == FillStippled || gc.fillStyle == FillOpaqueStippled)
    paint.pattern = gc.stipple ? &gc.stipple->surface : nullptr;
  // The default tile and stipple give a solid fill in the foreground colour.
  if (!paint.pattern) paint.style = FillSolid;
  paint.originX = canvas.x + gc.originX;
  paint.originY = canvas.y + gc.originY;
  fillClipped(canvas, paint, boxes);
}

void fillBoxes(const Canvas& canvas, uint32_t pixel, uint32_t planes, const std::vector<Box>& boxes) {
  Paint paint;
  paint.foreground = pixel;
  paint.planes = planes;
  fillClipped(canvas, paint, boxes);
}

void putImage(const Canvas& canvas, const Gc& gc, const Image& image, int x, int y) {
  if (isScreen(canvas.surface)) selectLayer(canvas.surface), waitForChip();
  uint32_t all = depthMask(canvas.surface.depth);
  Combine combine(gc.function, gc.planes & all);
  x += canvas.x;
  y += canvas.y;
  Box at{x, y, x + image.width, y + image.height};
  for (const Box& open : canvas.clip.boxes) {
    Box part = intersect(at, open);
    if (part.empty()) continue;
    for (int line = part.y1; line < part.y2; ++line)
      withRow(canvas.surface, line, [&](auto row) {
        const uint32_t* from = image.row(line - y) - x;
        for (int column = part.x1; column < part.x2; ++column)
          row.write(column, combine(from[column] & all, row.read(column)));
      });
  }
}

Image readImage(const Surface& surface, const Box& area) {
  if (isScreen(surface)) selectLayer(surface), waitForChip();
  Image image(area.x2 - area.x1, area.y2 - area.y1);
  for (int y = area.y1; y < area.y2; ++y)
    withRow(surface, y, [&](auto row) {
      uint32_t* to = image.row(y - area.y1);
      for (int x = area.x1; x < area.x2; ++x) *to++ = row.read(x);
    });
  return image;
}

void copyPixels(const Surface& surface, const Region& target, int dx, int dy) {
  if (isScreen(surface)) selectLayer(surface), waitForChip();
  for (const Box& box : inCopyOrder(target, dx, dy)) {
    const int rows = box.y2 - box.y1;
    for (int i = 0; i < rows; ++i) {
      int y = dy > 0 ? box.y2 - 1 - i : box.y1 + i;
      memmove(surface.at(box.x1, y), surface.at(box.x1 - dx, y - dy),
              size_t(box.x2 - box.x1) * size_t(surface.bytes()));
    }
  }
}

}  // namespace xserver
