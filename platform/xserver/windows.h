// The window tree: what stands where. What follows from it on the screen is screen.cpp's work.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

void makeRoot();
void destroyWindow(Window& window);
void rescueSaveSet(Client& client);
void forgetInterests(Client& client);

// Fields that a mask of CWX, CWY ... names.
struct Changes {
  unsigned mask = 0;
  int x = 0, y = 0, width = 0, height = 0, border = 0;
  Window* sibling = nullptr;
  uint8_t stackMode = Above;
};
void configure(Window& window, Changes changes);

// The screen after the tree changed: clip lists, moved contents, backgrounds, exposures, the pointer's window.
void refreshScreen();
void paintBackground(Window& window, const Region& area);
void paintBorder(Window& window);
void sendExposures(Window& window, const Region& area);

inline bool isAncestor(const Window* ancestor, const Window* window) {
  for (; window; window = window->parent)
    if (window == ancestor) return true;
  return false;
}

}  // namespace xserver
