// Colormaps of a running screen. The server calls a screen's procedures for them; one of them is installed.
#pragma once

#include "xf86screen.h"

struct XColorCell {
  int references;  // -1: private to one client
  int shared;      // its components are in other cells
  XColor colour;
  const std::uint16_t* parts[3];  // shared: red, green, blue
};
struct XColormap {
  XServerScreen* screen;
  XVisual* visual;
  XColorCell *red, *green, *blue;  // X_DIRECT_COLOR: a table for each component; otherwise only `red` is used
  void* privates[4];               // of the server's layers
};
enum : std::uint8_t { X_DO_RED = 1, X_DO_GREEN = 2, X_DO_BLUE = 4 };
struct XColorItem {
  std::uint32_t pixel;
  std::uint16_t red, green, blue;
  std::uint8_t flags;
};

extern "C" {
// Allocates an index into every colormap's `privates`, valid until the server's next generation. Negative: none left.
int xf86AllocateColormapPrivate(int (*initialise)(XColormap* map));
int xf86DgaIsActive(int index);
}
