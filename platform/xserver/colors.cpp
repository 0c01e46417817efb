// Colours. All visuals have fixed colours, so a colormap holds nothing: a pixel is its colour.
#include <algorithm>
#include <bit>
#include <string_view>

#include "platform/xserver/color_names.h"
#include "platform/xserver/events.h"
#include "platform/xserver/requests.h"
#include "platform/xserver/visuals.h"

namespace xserver {
namespace {

uint32_t place(uint16_t value, uint32_t mask) {
  int bits = std::popcount(mask), shift = std::countr_zero(mask);
  return uint32_t(value >> (16 - bits)) << shift;
}

uint16_t spread(uint32_t pixel, uint32_t mask) {
  uint32_t most = mask >> std::countr_zero(mask);
  return uint16_t(((pixel & mask) >> std::countr_zero(mask)) * 65535u / most);
}

xrgb split(const Visual& visual, uint32_t pixel) {
  return {spread(pixel, visual.red), spread(pixel, visual.green), spread(pixel, visual.blue), 0};
}

uint32_t join(const Visual& visual, const xrgb& color) {
  return place(color.red, visual.red) | place(color.green, visual.green) | place(color.blue, visual.blue);
}

template <class T>
xrgb namedColor(const Request& request) {
  auto& wire = request.as<T>();
  auto text = request.after(sizeof(T), wire.nbytes);
  uint32_t rgb;
  check(findColor({reinterpret_cast<const char*>(text.data()), wire.nbytes}, rgb), BadName);
  auto wide = [](uint32_t byte) { return uint16_t((byte & 0xFF) * 0x101); };
  return {wide(rgb >> 16), wide(rgb >> 8), wide(rgb), 0};
}

}  // namespace

void onCreateColormap(const Request& request) {
  auto& wire = request.as<xCreateColormapReq>();
  find<Window>(wire.window);
  const Visual* visual = findVisual(wire.visual);
  check(visual, BadValue, wire.visual);
  check(wire.alloc <= AllocAll, BadValue, wire.alloc);
  check(wire.alloc == AllocNone, BadMatch);  // there are no cells to own
  addResource(request.client, wire.mid, std::make_shared<Colormap>(Colormap{wire.mid, visual}));
}

void onFreeColormap(const Request& request) {
  Id id = request.as<xResourceReq>().id;
  find<Colormap>(id);
  if (id == server.screen.colormap->id) return;
  server.resources.erase(id);
  for (auto& [windowId, resource] : server.resources) {
    if (resource.kind != Kind::Window) continue;
    auto& window = *static_cast<Window*>(resource.record.get());
    if (window.colormap != id) continue;
    window.colormap = None;
    xEvent event = makeEvent(ColormapNotify);
    event.u.colormap.window = windowId;
    event.u.colormap.c_new = xTrue;
    deliver(window, event, ColormapChangeMask);
  }
}

void onCopyColormapAndFree(const Request& request) {
  auto& wire = request.as<xCopyColormapAndFreeReq>();
  const Visual* visual = find<Colormap>(wire.srcCmap)->visual;
  addResource(request.client, wire.mid, std::make_shared<Colormap>(Colormap{wire.mid, visual}));
}

void onInstallColormap(const Request& request) { find<Colormap>(request.as<xResourceReq>().id); }
void onUninstallColormap(const Request& request) { find<Colormap>(request.as<xResourceReq>().id); }

void onListInstalledColormaps(const Request& request) {
  find<Window>(request.as<xResourceReq>().id);
  std::vector<uint32_t> ids{server.screen.colormap->id};
  xListInstalledColormapsReply answer{};
  answer.nColormaps = 1;
  reply(request, answer, bytesOf(ids));
}

void onAllocColor(const Request& request) {
  auto& wire = request.as<xAllocColorReq>();
  const Visual& visual = *find<Colormap>(wire.cmap)->visual;
  xAllocColorReply answer{};
  answer.pixel = join(visual, {wire.red, wire.green, wire.blue, 0});
  xrgb shown = split(visual, answer.pixel);
  answer.red = shown.red;
  answer.green = shown.green;
  answer.blue = shown.blue;
  reply(request, answer);
}

void onAllocNamedColor(const Request& request) {
  const Visual& visual = *find<Colormap>(request.as<xAllocNamedColorReq>().cmap)->visual;
  xrgb exact = namedColor<xAllocNamedColorReq>(request);
  xAllocNamedColorReply answer{};
  answer.pixel = join(visual, exact);
  xrgb shown = split(visual, answer.pixel);
  answer.exactRed = exact.red;
  answer.exactGreen = exact.green;
  answer.exactBlue = exact.blue;
  answer.screenRed = shown.red;
  answer.screenGreen = shown.green;
  answer.screenBlue = shown.blue;
  reply(request, answer);
}

void onLookupColor(const Request& request) {
  const Visual& visual = *find<Colormap>(request.as<xLookupColorReq>().cmap)->visual;
  xrgb exact = namedColor<xLookupColorReq>(request), shown = split(visual, join(visual, exact));
  xLookupColorReply answer{};
  answer.exactRed = exact.red;
  answer.exactGreen = exact.green;
  answer.exactBlue = exact.blue;
  answer.screenRed = shown.red;
  answer.screenGreen = shown.green;
  answer.screenBlue = shown.blue;
  reply(request, answer);
}

void onQueryColors(const Request& request) {
  auto& wire = request.as<xQueryColorsReq>();
  const Visual& visual = *find<Colormap>(wire.cmap)->visual;
  std::vector<xrgb> rows;
  for (uint32_t pixel : request.rows<uint32_t>(sizeof(wire))) rows.push_back(split(visual, pixel));
  xQueryColorsReply answer{};
  answer.nColors = uint16_t(rows.size());
  reply(request, answer, bytesOf(rows));
}

void onFreeColors(const Request& request) { find<Colormap>(request.as<xFreeColorsReq>().cmap); }

// Cells that a program could write do not exist in visuals of fixed colours.
void onAllocColorCells(const Request& request) {
  find<Colormap>(request.as<xAllocColorCellsReq>().cmap);
  throw ProtocolError{BadAlloc};
}
void onAllocColorPlanes(const Request& request) {
  find<Colormap>(request.as<xAllocColorPlanesReq>().cmap);
  throw ProtocolError{BadAlloc};
}
void onStoreColors(const Request& request) {
  find<Colormap>(request.as<xStoreColorsReq>().cmap);
  throw ProtocolError{BadAccess};
}
void onStoreNamedColor(const Request& request) {
  find<Colormap>(request.as<xStoreNamedColorReq>().cmap);
  throw ProtocolError{BadAccess};
}

}  // namespace xserver
