// The colour table of a PseudoColor or GrayScale colormap, with the driver's record of it.
#pragma once

#include <vector>

#include "platform/xserver/records.h"
#include "xf86colormap.h"

namespace xserver {

struct ColourTable {
  // Throws BadMatch if the driver's screen has no visual of this class (PseudoColor, GrayScale). `all`: the client owns
  // every cell.
  ColourTable(int visualClass, bool all);
  ~ColourTable();
  ColourTable(const ColourTable&) = delete;

  static constexpr int size = 256, owned = -1;
  void store(int pixel, const XColor& color, uint8_t parts = X_DO_RED | X_DO_GREEN | X_DO_BLUE);
  int findReadOnlyCell(const XColor& color);  // a read-only cell; throws BadAlloc if none is free
  int allocateCell();
  void release(int pixel);
  void releaseAll();

  // Only one colormap is installed at a time; windows with other colormaps have wrong colours.
  void install();
  void uninstall();
  bool isInstalled() const;

  std::vector<XColorCell> cells = std::vector<XColorCell>(size);
  XColormap map{};
};

}  // namespace xserver
