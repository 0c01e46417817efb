// Pixel formats of the Render extension on this card. The server's default list contains some that the chip cannot
// draw.
#include <algorithm>
#include <bit>
#include <vector>

#include "display/pieces.h"

namespace {

enum Order : std::uint32_t { ALPHA = 1, ARGB = 2, ABGR = 3, COLOUR = 4, GREY = 5 };

constexpr std::uint32_t code(std::uint32_t bitsPerPixel, Order order, std::uint32_t a, std::uint32_t r, std::uint32_t g,
                             std::uint32_t b) {
  return bitsPerPixel << 24 | order << 16 | a << 12 | r << 8 | g << 4 | b;
}

struct Format {
  std::uint32_t code;
  int depth;
  std::uint32_t visual;  // for indexed formats
};

void add(std::vector<Format>& formats, const Format& format) {
  constexpr std::size_t maximum = 1024;
  const bool known = std::ranges::any_of(
      formats, [&](const Format& one) { return one.code == format.code && one.depth == format.depth; });
  if (!known && formats.size() < maximum) formats.push_back(format);
}

void addVisual(std::vector<Format>& formats, const XVisual& visual, int bitsPerPixel) {
  const auto bits = static_cast<std::uint32_t>(bitsPerPixel);
  if (visual.visualClass == X_TRUE_COLOR || visual.visualClass == X_DIRECT_COLOR) {
    const auto width = [](std::uint32_t mask) { return static_cast<std::uint32_t>(std::popcount(mask)); };
    const std::uint32_t r = width(visual.redMask), g = width(visual.greenMask), b = width(visual.blueMask);
    const auto lies = [](int offset, std::uint32_t at) { return offset == static_cast<int>(at); };
    if (!lies(visual.greenOffset, b) && !lies(visual.greenOffset, r)) return;
    if (lies(visual.blueOffset, 0) && lies(visual.greenOffset, b) && lies(visual.redOffset, g + b))
      add(formats, {code(bits, ARGB, 0, r, g, b), visual.depth, 0});
    else if (lies(visual.redOffset, 0) && lies(visual.greenOffset, r) && lies(visual.blueOffset, r + g))
      add(formats, {code(bits, ABGR, 0, r, g, b), visual.depth, 0});
    return;
  }
  const bool grey = visual.visualClass == X_GRAY_SCALE || visual.visualClass == X_STATIC_GRAY;
  add(formats, {code(bits, grey ? GREY : COLOUR, 0, 0, 0, 0), visual.depth, visual.id});
}

void addDepth(std::vector<Format>& formats, const XDepth& depth) {
  const auto both = [&](std::uint32_t bits, std::uint32_t a, std::uint32_t r, std::uint32_t g, std::uint32_t b) {
    add(formats, {code(bits, ARGB, a, r, g, b), depth.depth, 0});
    add(formats, {code(bits, ABGR, a, r, g, b), depth.depth, 0});
  };
  if (depth.bitsPerPixel == 16) {
    if (depth.depth >= 15) both(16, 0, 5, 5, 5);
    if (depth.depth >= 16) both(16, 1, 5, 5, 5), both(16, 0, 5, 6, 5);
  } else if (depth.bitsPerPixel == 24 && depth.depth >= 24) {
    both(24, 0, 8, 8, 8);
  } else if (depth.bitsPerPixel == 32 && depth.depth >= 24) {
    both(32, 0, 8, 8, 8);
  }
}

XPictureFormat describe(const Format& format) {
  XPictureFormat result = {
      .id = xf86FreshId(), .format = format.code, .depth = static_cast<std::uint8_t>(format.depth)};
  const std::uint32_t order = format.code >> 16 & 0xFF;
  if (order == COLOUR || order == GREY) {
    result.format &= 0xFFFF0000;
    result.visual = format.visual;
    return result;
  }
  result.type = 1;
  std::uint32_t shift = 0;
  const auto channel = [&](int place) {
    const std::uint32_t width = format.code >> place & 15;
    const XPictureFormat::Channel made = {static_cast<std::uint16_t>(width ? shift : 0),
                                          static_cast<std::uint16_t>((1u << width) - 1)};
    shift += width;
    return made;
  };
  enum { BLUE = 0, GREEN = 4, RED = 8, TRANSPARENCY = 12 };
  if (order == ABGR) {
    result.red = channel(RED);
    result.green = channel(GREEN);
    result.blue = channel(BLUE);
  } else {
    result.blue = channel(BLUE);
    result.green = channel(GREEN);
    result.red = channel(RED);
  }
  result.alpha = channel(TRANSPARENCY);
  return result;
}

}  // namespace

extern "C" XPictureFormat* MolenPictureCreateDefaultFormats(XServerScreen* screen, int* count) {
  std::vector<Format> formats;
  add(formats, {code(1, ALPHA, 1, 0, 0, 0), 1, 0});
  add(formats, {code(8, ALPHA, 8, 0, 0, 0), 8, 0});
  add(formats, {code(4, ALPHA, 4, 0, 0, 0), 4, 0});
  add(formats, {code(32, ARGB, 8, 8, 8, 8), 32, 0});
  add(formats, {code(32, ARGB, 0, 8, 8, 8), 32, 0});
  for (int i = 0; i < screen->visualCount; i++) {
    const XVisual& visual = screen->visuals[i];
    for (int k = 0; k < screen->depthCount; k++)
      if (screen->depths[k].depth == visual.depth) addVisual(formats, visual, screen->depths[k].bitsPerPixel);
  }
  for (int i = 0; i < screen->depthCount; i++) addDepth(formats, screen->depths[i]);

  auto* result = static_cast<XPictureFormat*>(xf86calloc(formats.size() * sizeof(XPictureFormat)));
  if (!result) return nullptr;
  std::ranges::transform(formats, result, describe);
  *count = static_cast<int>(formats.size());
  return result;
}
