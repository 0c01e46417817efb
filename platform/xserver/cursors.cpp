// Cursors. The card shows them if its display driver supports that; otherwise they are painted into screenshots.
#include <algorithm>

#include "platform/xserver/input.h"
#include "platform/xserver/requests.h"

namespace xserver {
namespace {

constexpr int maxCursorSize = 64;  // maximum width and height, in pixels

uint32_t colourOf(uint16_t red, uint16_t green, uint16_t blue) {
  return uint32_t(red >> 8) << 16 | uint32_t(green >> 8) << 8 | blue >> 8;
}
template <class T>
void setColours(Cursor& cursor, const T& wire) {
  cursor.foreground = colourOf(wire.foreRed, wire.foreGreen, wire.foreBlue);
  cursor.background = colourOf(wire.backRed, wire.backGreen, wire.backBlue);
}

}  // namespace

// Used for all glyph cursors, as the server's font has no cursor glyphs.
std::shared_ptr<Cursor> makeArrow() {
  constexpr int size = 12;
  auto cursor = std::make_shared<Cursor>();
  cursor->width = cursor->height = size;
  cursor->background = 0xFFFFFF;
  for (int y = 0; y < size; ++y)
    for (int x = 0; x < size; ++x) {
      int last = std::min(y, 2 * (size - 1 - y) + 2);
      cursor->pixels.push_back(x > last ? 0 : x == 0 || x == last ? 2 : 3);
    }
  return cursor;
}

void onCreateCursor(const Request& request) {
  auto& wire = request.as<xCreateCursorReq>();
  auto source = find<Pixmap>(wire.source);
  const Surface& image = source->surface;
  check(image.depth == 1, BadMatch);
  std::shared_ptr<Pixmap> mask;
  if (wire.mask) {
    mask = find<Pixmap>(wire.mask);
    check(mask->surface.depth == 1 && mask->surface.width == image.width && mask->surface.height == image.height,
          BadMatch);
  }
  auto cursor = std::make_shared<Cursor>();
  setColours(*cursor, wire);
  cursor->width = std::min(image.width, maxCursorSize);
  cursor->height = std::min(image.height, maxCursorSize);
  cursor->hotX = wire.x;
  cursor->hotY = wire.y;
  for (int y = 0; y < cursor->height; ++y)
    for (int x = 0; x < cursor->width; ++x) {
      bool shown = !mask || readPixel(mask->surface, x, y);
      cursor->pixels.push_back(uint8_t(shown << 1 | (readPixel(image, x, y) & 1)));
    }
  addResource(request.client, wire.cid, cursor);
}

void onCreateGlyphCursor(const Request& request) {
  auto& wire = request.as<xCreateGlyphCursorReq>();
  find<Font>(wire.source);
  if (wire.mask) find<Font>(wire.mask);
  auto cursor = makeArrow();
  setColours(*cursor, wire);
  addResource(request.client, wire.cid, cursor);
}

void onFreeCursor(const Request& request) {
  Id id = request.as<xResourceReq>().id;
  find<Cursor>(id);
  server.resources.erase(id);
}

void onRecolorCursor(const Request& request) {
  auto& wire = request.as<xRecolorCursorReq>();
  setColours(*find<Cursor>(wire.cursor), wire);
  updatePointerWindow();
}

void onQueryBestSize(const Request& request) {
  auto& wire = request.as<xQueryBestSizeReq>();
  check(wire.c_class <= StippleShape, BadValue, wire.c_class);
  check(findOrNull<Window>(wire.drawable) || findOrNull<Pixmap>(wire.drawable), BadDrawable, wire.drawable);
  xQueryBestSizeReply answer{};
  uint16_t maximum = wire.c_class == CursorShape ? maxCursorSize : maximumExtent;
  answer.width = std::min(wire.width, maximum);
  answer.height = std::min(wire.height, maximum);
  reply(request, answer);
}

}  // namespace xserver
