#include "platform/xserver/colour_table.h"

#include <algorithm>

#include "platform/xserver/display.h"

namespace xserver {

ColourTable::ColourTable(int visualClass, bool all) {
  check(display(), BadMatch);
  XServerScreen& running = display()->running;
  const int wanted = visualClass == GrayScale ? X_GRAY_SCALE : X_PSEUDO_COLOR;
  XVisual *first = running.visuals, *end = first + running.visualCount;
  XVisual* visual = std::find_if(first, end, [=](const XVisual& one) { return one.visualClass == wanted; });
  check(visual != end, BadMatch);
  map.screen = &running;
  map.visual = visual;
  map.red = cells.data();
  check(running.CreateColormap(&map), BadAlloc);
  if (all)
    for (XColorCell& cell : cells) cell.references = owned;
}

ColourTable::~ColourTable() {
  if (!display()) return;
  uninstall();  // otherwise the driver would still read the record
  display()->running.DestroyColormap(&map);
}

void ColourTable::store(int pixel, const XColor& color, uint8_t parts) {
  XColor& kept = cells[size_t(pixel)].colour;
  if (parts & X_DO_RED) kept.red = color.red;
  if (parts & X_DO_GREEN) kept.green = color.green;
  if (parts & X_DO_BLUE) kept.blue = color.blue;
  if (map.visual->visualClass == X_GRAY_SCALE)
    kept.red = kept.green = kept.blue = uint16_t((30u * kept.red + 59u * kept.green + 11u * kept.blue) / 100);
  XColorItem item{uint32_t(pixel), kept.red, kept.green, kept.blue, X_DO_RED | X_DO_GREEN | X_DO_BLUE};
  map.screen->StoreColors(&map, 1, &item);
}

int ColourTable::findReadOnlyCell(const XColor& color) {
  for (int i = 0; i < size; ++i) {
    XColorCell& cell = cells[size_t(i)];
    if (cell.references <= 0 || cell.colour.red != color.red || cell.colour.green != color.green ||
        cell.colour.blue != color.blue)
      continue;
    ++cell.references;
    return i;
  }
  const int fresh = allocateCell();
  cells[size_t(fresh)].references = 1;
  store(fresh, color);
  return fresh;
}

int ColourTable::allocateCell() {
  const auto free = std::find_if(cells.begin(), cells.end(), [](const XColorCell& cell) { return !cell.references; });
  check(free != cells.end(), BadAlloc);
  free->references = owned;
  return int(free - cells.begin());
}

void ColourTable::release(int pixel) {
  int& references = cells[size_t(pixel)].references;
  if (references > 0)
    --references;
  else if (references == owned && uint32_t(pixel) != uint32_t(display()->screen.colorKey))
    references = 0;
}

void ColourTable::releaseAll() {
  for (int i = 0; i < size; ++i)
    while (cells[size_t(i)].references > 0) release(i);
  for (int i = 0; i < size; ++i) release(i);
}

void ColourTable::install() { map.screen->InstallColormap(&map); }
void ColourTable::uninstall() {
  if (isInstalled()) map.screen->InstallColormap(map.screen->defaultColormap);
}
bool ColourTable::isInstalled() const { return map.screen->installedColormap == &map; }

}  // namespace xserver
