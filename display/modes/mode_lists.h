// Helpers for building mode lists.
#pragma once

#include <cstdio>

#include "display/screen/screen_record.h"

struct ModeSize {
  int width, height;
};
inline bool parseSize(const char* name, ModeSize& size) {
  return std::sscanf(name, "%dx%d", &size.width, &size.height) == 2;
}
XMode* makeMode(const char* name, int type);
XMode* makeMode(ModeSize size, int type);  // named for its size
void freeMode(XMode* mode);
void closeRing(XMode* first, XMode* last);
void deleteModes(XMode*& list);

// A list that grows at its end.
struct ModeList {
  XMode *first = nullptr, *last = nullptr;
  void add(XMode* mode) {
    mode->prev = last;
    mode->next = nullptr;
    (last ? last->next : first) = mode;
    last = mode;
  }
};

// Mode flags for a panel that is larger than the mode: centred or scaled.
constexpr std::uint32_t modeCentred = 1u << 30, modeScaled = 1u << 31;

// Rounds the virtual width up to a pitch that the controllers support.
int roundedToPitch(int width, int depth);
void growVirtual(XScreen* screen, const XMode* mode);
void growConfiguredVirtual(XScreen* screen, const XMode* mode);

extern "C" {
int AddAllDDCModes(XScreen* screen);
int AddFPNativeMode(XScreen* screen);
void UpdatePanelSize(XScreen* screen);
int SortModes(XMode* newMode, XMode** first, XMode** last);
}
