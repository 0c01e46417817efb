// The colours of windows whose pixels are numbers: a table that programs may write to, and the driver's record of it.
#pragma once

#include <vector>

#include "platform/xserver/records.h"
#include "xf86colormap.h"

namespace xserver {

struct NumberedColors {
  // For a visual of class PseudoColor or GrayScale; throws BadMatch when the driver's screen has none of that class.
  // With `all`, every cell belongs to the owner.
  NumberedColors(int visualClass, bool all);
  ~NumberedColors();
  NumberedColors(const NumberedColors&) = delete;

  static constexpr int size = 256, owned = -1;
  void store(int pixel, const XColor& color, uint8_t parts = X_DO_RED | X_DO_GREEN | X_DO_BLUE);
  int findShared(const XColor& color);  // BadAlloc when no cell is left
  int takeOwn();
  void release(int pixel);
  void releaseAll();

  // The windows of one colormap at a time show the right colours.
  void install();
  void uninstall();
  bool isInstalled() const;

  std::vector<XColorCell> cells = std::vector<XColorCell>(size);
  XColormap map{};
};

}  // namespace xserver
