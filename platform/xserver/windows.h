// The window tree. After it has changed, screen.cpp updates the screen.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

void makeRoot();
void destroyWindow(Window& window);
void rescueSaveSet(Client& client);
void forgetInterests(Client& client);

// New geometry and stacking; `mask` says which fields are set (CWX, CWY ...).
struct Changes {
  unsigned mask = 0;
  int x = 0, y = 0, width = 0, height = 0, border = 0;
  Window* sibling = nullptr;
  uint8_t stackMode = Above;
};
void configure(Window& window, Changes changes);

// Updates the screen after changes of the tree: clip lists, moved contents, backgrounds, exposures, the pointer's
// window.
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
