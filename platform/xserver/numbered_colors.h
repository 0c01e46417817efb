// The colours of windows whose pixels are numbers: a table that programs may write to, and the driver's record of it.
#pragma once

#include <vector>

#include "platform/xserver/records.h"
#include "xf86colormap.h"

namespace xserver {

struct NumberedColors {
  // Throws BadMatch when the driver's screen has no such visual. With `all`, every cell belongs to the owner.
  explicit NumberedColors(bool all);
  ~NumberedColors();
  NumberedColors(const NumberedColors&) = delete;

  static constexpr int size = 256, owned = -1;
  void store(int pixel, const XColor& color, uint8_t parts = X_DO_RED | X_DO_GREEN | X_DO_BLUE);
  int findShared(const XColor& color);  // BadAlloc when no cell is left
  int takeOwn();
  void release(int pixel);

  std::vector<XColorCell> cells = std::vector<XColorCell>(size);
  XColormap map{};
};

}  // namespace xserver
