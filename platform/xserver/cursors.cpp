// Cursors are accepted and kept by name; the screen shows no pointer.
#include <algorithm>

#include "platform/xserver/requests.h"

namespace xserver {

void onCreateCursor(const Request& request) {
  auto& wire = request.as<xCreateCursorReq>();
  auto source = find<Pixmap>(wire.source);
  check(source->surface.depth == 1, BadMatch);
  if (wire.mask) {
    auto mask = find<Pixmap>(wire.mask);
    check(mask->surface.depth == 1 && mask->surface.width == source->surface.width &&
              mask->surface.height == source->surface.height,
          BadMatch);
  }
  addResource(request.client, wire.cid, std::make_shared<Cursor>());
}

void onCreateGlyphCursor(const Request& request) {
  auto& wire = request.as<xCreateGlyphCursorReq>();
  find<Font>(wire.source);
  if (wire.mask) find<Font>(wire.mask);
  addResource(request.client, wire.cid, std::make_shared<Cursor>());
}

void onFreeCursor(const Request& request) {
  Id id = request.as<xResourceReq>().id;
  find<Cursor>(id);
  server.resources.erase(id);
}

void onRecolorCursor(const Request& request) { find<Cursor>(request.as<xRecolorCursorReq>().cursor); }

void onQueryBestSize(const Request& request) {
  auto& wire = request.as<xQueryBestSizeReq>();
  check(wire.c_class <= StippleShape, BadValue, wire.c_class);
  check(findOrNull<Window>(wire.drawable) || findOrNull<Pixmap>(wire.drawable), BadDrawable, wire.drawable);
  xQueryBestSizeReply answer{};
  uint16_t most = wire.c_class == CursorShape ? 64 : maximumExtent;
  answer.width = std::min(wire.width, most);
  answer.height = std::min(wire.height, most);
  reply(request, answer);
}

}  // namespace xserver
