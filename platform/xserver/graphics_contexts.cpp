// Pixmaps and graphics contexts.
#include <stdlib.h>

#include <algorithm>
#include <bit>

#include "platform/xserver/paint.h"
#include "platform/xserver/requests.h"
#include "platform/xserver/shapes.h"
#include "platform/xserver/visuals.h"

namespace xserver {

namespace {

constexpr size_t clientPixmapLimit = size_t(512) << 20;  // bytes per client
constexpr uint32_t allGcFields = (1u << 23) - 1;

int drawableDepth(Id id) {
  if (auto pixmap = findOrNull<Pixmap>(id)) return pixmap->surface.depth;
  auto window = findOrNull<Window>(id);
  check(window != nullptr, BadDrawable, id);
  check(!window->inputOnly, BadMatch, id);
  return window->depth;
}

std::vector<Box> pixelsOf(const Surface& bitmap) {
  return runsOf(bitmap.pixels, bitmap.width, bitmap.height, bitmap.stride);
}

std::shared_ptr<Pixmap> pattern(Id id, int depth) {
  auto pixmap = find<Pixmap>(id);
  check(pixmap->surface.depth == depth, BadMatch, id);
  return pixmap;
}

void setField(Gc& gc, uint32_t bit, uint32_t value) {
  auto choice = [&](uint32_t largest) {
    check(value <= largest, BadValue, value);
    return uint8_t(value);
  };
  switch (bit) {
    case GCFunction:
      gc.function = choice(GXset);
      break;
    case GCPlaneMask:
      gc.planes = value;
      break;
    case GCForeground:
      gc.foreground = value;
      break;
    case GCBackground:
      gc.background = value;
      break;
    case GCLineWidth:
      gc.lineWidth = uint16_t(value);
      break;
    case GCLineStyle:
      gc.lineStyle = choice(LineDoubleDash);
      break;
    case GCCapStyle:
      gc.capStyle = choice(CapProjecting);
      break;
    case GCJoinStyle:
      gc.joinStyle = choice(JoinBevel);
      break;
    case GCFillStyle:
      gc.fillStyle = choice(FillOpaqueStippled);
      break;
    case GCFillRule:
      gc.fillRule = choice(WindingRule);
      break;
    case GCTile:
      gc.tile = pattern(value, gc.depth);
      break;
    case GCStipple:
      gc.stipple = pattern(value, 1);
      break;
    case GCTileStipXOrigin:
      gc.originX = int16_t(value);
      break;
    case GCTileStipYOrigin:
      gc.originY = int16_t(value);
      break;
    case GCFont:
      find<Font>(value);
      break;
    case GCSubwindowMode:
      gc.subwindowMode = choice(IncludeInferiors);
      break;
    case GCGraphicsExposures:
      gc.graphicsExposures = choice(1);
      break;
    case GCClipXOrigin:
      gc.clipX = int16_t(value);
      break;
    case GCClipYOrigin:
      gc.clipY = int16_t(value);
      break;
    case GCClipMask:
      gc.clipped = value != None;
      gc.clip = gc.clipped ? Region(pixelsOf(pattern(value, 1)->surface)) : Region();
      break;
    case GCDashOffset:
      gc.dashOffset = uint16_t(value);
      break;
    case GCDashList:
      check(uint8_t(value) != 0, BadValue, value);
      gc.dashes = {uint8_t(value), uint8_t(value)};
      break;
    case GCArcMode:
      gc.arcMode = choice(ArcPieSlice);
      break;
  }
}

// Changes all fields or, if a value is invalid, none.
void setFields(Gc& gc, uint32_t mask, std::span<const uint32_t> values) {
  check(!(mask & ~allGcFields), BadValue, mask);
  check(values.size() == size_t(std::popcount(mask)), BadLength);
  Gc changed = gc;
  size_t next = 0;
  for (uint32_t bit = 1; bit <= GCArcMode; bit <<= 1)
    if (mask & bit) setField(changed, bit, values[next++]);
  gc = std::move(changed);
}

}  // namespace

void onCreatePixmap(const Request& request) {
  auto& wire = request.as<xCreatePixmapReq>();
  Client& client = request.client;
  checkNewId(client, wire.pid);
  check(findOrNull<Pixmap>(wire.drawable) || findOrNull<Window>(wire.drawable), BadDrawable, wire.drawable);
  check(wire.width && wire.height, BadValue);
  const auto& formats = pixmapFormats();
  check(std::any_of(formats.begin(), formats.end(), [&](const PixmapFormat& f) { return f.depth == wire.depth; }),
        BadValue, wire.depth);
  auto pixmap = std::make_shared<Pixmap>();
  Surface& surface = pixmap->surface;
  surface.width = wire.width;
  surface.height = wire.height;
  surface.depth = wire.depth;
  surface.stride = (size_t(wire.width) * surface.bytes() + 3) & ~size_t(3);
  size_t size = surface.stride * wire.height;
  check(*client.pixmapBytes + size <= clientPixmapLimit, BadAlloc);
  pixmap->memory = {static_cast<uint8_t*>(calloc(1, size)), free};
  check(pixmap->memory != nullptr, BadAlloc);
  surface.pixels = pixmap->memory.get();
  pixmap->account = client.pixmapBytes;
  *pixmap->account += pixmap->size = size;
  addResource(client, wire.pid, pixmap);
}

void onFreePixmap(const Request& request) {
  Id id = request.as<xResourceReq>().id;
  find<Pixmap>(id);
  server.resources.erase(id);  // stays allocated while windows or contexts use it as a tile
}

void onCreateGC(const Request& request) {
  auto& wire = request.as<xCreateGCReq>();
  checkNewId(request.client, wire.gc);
  auto gc = std::make_shared<Gc>();
  gc->depth = drawableDepth(wire.drawable);
  setFields(*gc, wire.mask, request.rows<uint32_t>(sizeof(wire)));
  addResource(request.client, wire.gc, gc);
}

void onChangeGC(const Request& request) {
  auto& wire = request.as<xChangeGCReq>();
  setFields(*find<Gc>(wire.gc), wire.mask, request.rows<uint32_t>(sizeof(wire)));
}

void onCopyGC(const Request& request) {
  auto& wire = request.as<xCopyGCReq>();
  auto from = find<Gc>(wire.srcGC), to = find<Gc>(wire.dstGC);
  check(!(wire.mask & ~allGcFields), BadValue, wire.mask);
  check(from->depth == to->depth, BadMatch);
  auto copy = [&](uint32_t bits, auto Gc::*field) {
    if (wire.mask & bits) (*to).*field = (*from).*field;
  };
  copy(GCFunction, &Gc::function);
  copy(GCPlaneMask, &Gc::planes);
  copy(GCForeground, &Gc::foreground);
  copy(GCBackground, &Gc::background);
  copy(GCLineWidth, &Gc::lineWidth);
  copy(GCLineStyle, &Gc::lineStyle);
  copy(GCCapStyle, &Gc::capStyle);
  copy(GCJoinStyle, &Gc::joinStyle);
  copy(GCFillStyle, &Gc::fillStyle);
  copy(GCFillRule, &Gc::fillRule);
  copy(GCTile, &Gc::tile);
  copy(GCStipple, &Gc::stipple);
  copy(GCTileStipXOrigin, &Gc::originX);
  copy(GCTileStipYOrigin, &Gc::originY);
  copy(GCSubwindowMode, &Gc::subwindowMode);
  copy(GCGraphicsExposures, &Gc::graphicsExposures);
  copy(GCClipXOrigin, &Gc::clipX);
  copy(GCClipYOrigin, &Gc::clipY);
  copy(GCClipMask, &Gc::clipped);
  copy(GCClipMask, &Gc::clip);
  copy(GCDashOffset, &Gc::dashOffset);
  copy(GCDashList, &Gc::dashes);
  copy(GCArcMode, &Gc::arcMode);
}

void onSetDashes(const Request& request) {
  auto& wire = request.as<xSetDashesReq>();
  auto dashes = request.after(sizeof(wire), wire.nDashes).first(wire.nDashes);
  auto gc = find<Gc>(wire.gc);
  check(!dashes.empty() && std::count(dashes.begin(), dashes.end(), 0) == 0, BadValue);
  gc->dashOffset = wire.dashOffset;
  gc->dashes.assign(dashes.begin(), dashes.end());
  if (dashes.size() & 1) gc->dashes.insert(gc->dashes.end(), dashes.begin(), dashes.end());
}

void onSetClipRectangles(const Request& request) {
  auto& wire = request.as<xSetClipRectanglesReq>();
  check(wire.ordering <= YXBanded, BadValue, wire.ordering);
  auto rows = request.rows<xRectangle>(sizeof(wire));
  check(rows.size_bytes() == request.after(sizeof(wire)).size(), BadLength);
  auto gc = find<Gc>(wire.gc);
  std::vector<Box> boxes;
  for (const xRectangle& row : rows) boxes.push_back({row.x, row.y, row.x + row.width, row.y + row.height});
  gc->clipped = true;
  gc->clip = Region(boxes);
  gc->clipX = wire.xOrigin;
  gc->clipY = wire.yOrigin;
}

void onFreeGC(const Request& request) {
  Id id = request.as<xResourceReq>().id;
  find<Gc>(id);
  server.resources.erase(id);
}

}  // namespace xserver
