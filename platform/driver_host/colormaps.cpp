// Colormaps as the server keeps them, and the default one of each screen.
#include "platform/driver_host/colormaps.h"

#include "platform/driver_host/driver_host.h"

namespace {

HostScreen& hostOf(const XServerScreen* screen) {
  return *DriverHost::now().screens.at(static_cast<std::size_t>(screen->index));
}
int create(XColormap*) { return 1; }
void destroy(XColormap*) {}
void install(XColormap* map) { map->screen->installedColormap = map; }
void store(XColormap* map, int count, XColorItem* items) {
  // Writes whole colours through `red` alone, which is enough for a default colormap, as its three
  // channels share their cells. `pixel` is used as an index unchecked and must lie within the
  // cells.
  for (int i = 0; i < count; i++) map->red[items[i].pixel].colour = {items[i].red, items[i].green, items[i].blue};
}

}  // namespace

// Must run before xf86CreateDefaultColormap, which calls two of these procedures through the
// screen.
void startColormaps(XServerScreen& screen) {
  screen.CreateColormap = create;
  screen.DestroyColormap = destroy;
  screen.InstallColormap = install;
  screen.StoreColors = store;
}

extern "C" {

// A grey ramp for the screen's first visual.
int xf86CreateDefaultColormap(XServerScreen* screen) {
  HostScreen& host = hostOf(screen);
  host.defaultCells.clear();
  for (int i = 0; i < 256; i++) {
    // Repeats the byte to widen it to 16 bits, so that both ends of the range are reached: 0x80
    // becomes 0x8080 and 255 becomes 65535.
    const auto level = static_cast<std::uint16_t>(i * 0x101);
    host.defaultCells.push_back({.references = 0, .shared = 0, .colour = {level, level, level}, .parts = {}});
  }
  // Taken only after the last push_back, as a growing vector moves its cells.
  XColorCell* cells = host.defaultCells.data();
  host.defaultColormap = {.screen = screen,
                          .visual = screen->visualCount ? screen->visuals : nullptr,
                          .red = cells,
                          .green = cells,
                          .blue = cells,
                          .privates = {}};
  screen->defaultColormap = &host.defaultColormap;
  // Called through the screen, so that procedures wrapped by a driver see the default colormap
  // too.
  screen->CreateColormap(&host.defaultColormap);
  screen->InstallColormap(&host.defaultColormap);
  return 1;
}
int xf86AllocateColormapPrivate(int (*)(XColormap*)) {
  constexpr int room = 4;
  int& count = DriverHost::now().colormapPrivates;
  // Gives out indices 0 to 3, then -1 without counting further.
  return count < room ? count++ : -1;
}
int xf86DgaIsActive(int) { return 0; }
}
