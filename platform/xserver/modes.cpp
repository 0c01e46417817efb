#include "platform/xserver/modes.h"

#include <algorithm>

#include "platform/driver_host/monitor_modes.h"
#include "platform/mainboard/timings.h"
#include "platform/xserver/display.h"
#include "platform/xserver/events.h"
#include "platform/xserver/idle.h"
#include "platform/xserver/input.h"
#include "platform/xserver/windows.h"

namespace xserver {
namespace {

std::vector<const XMode*> modes;
const XMode* current = nullptr;
Box largest;
int viewX = 0, viewY = 0;
bool panning = false;

// Programs ask for a mode even where nothing sets one.
const XMode* onlyMode() {
  static char name[] = "default";
  static XMode mode;
  mode = modeOf(timingFor(largest.x2, largest.y2));
  mode.name = name;
  return &mode;
}

}  // namespace

void startModes() {
  largest = server.screen.surface.bounds();
  modes.clear();
  const XMode* first = display() ? display()->screen.currentMode : nullptr;
  for (const XMode* mode = first; mode; mode = mode->next == first ? nullptr : mode->next) modes.push_back(mode);
  if (modes.empty()) modes.push_back(onlyMode());
  current = modes[0];
}

const std::vector<const XMode*>& displayModes() { return modes; }
const XMode& currentMode() { return *current; }
Box largestDesktop() { return largest; }

int refreshRate(const XMode& mode) {
  const int pixels = std::max(mode.HTotal * mode.VTotal, 1);
  return int((mode.Clock * 1000L + pixels / 2) / pixels);
}

bool switchMode(const XMode& mode) {
  if (&mode == current) return true;
  if (isAway() || !display() || !display()->screen.SwitchMode) return false;
  wakeDisplay();
  XScreen& screen = display()->screen;
  if (!screen.SwitchMode(screen.index, const_cast<XMode*>(&mode), 0)) return false;
  screen.currentMode = const_cast<XMode*>(&mode);
  current = &mode;
  reloadColours(*display());
  moveViewport(viewX, viewY);
  return true;
}

bool resizeDesktop(int width, int height) {
  if (width < 1 || height < 1 || width > largest.x2 || height > largest.y2) return false;
  Screen& screen = server.screen;
  if (width == screen.surface.width && height == screen.surface.height) return true;
  screen.widthMillimetres = width * 254 / 960;
  screen.heightMillimetres = height * 254 / 960;
  screen.surface.width = screen.root->width = width;
  screen.surface.height = screen.root->height = height;
  xEvent event = makeEvent(ConfigureNotify);
  event.u.configureNotify.window = screen.root->id;
  event.u.configureNotify.width = uint16_t(width);
  event.u.configureNotify.height = uint16_t(height);
  notify(*screen.root, event);
  refreshScreen();
  keepPointerOnScreen();
  moveViewport(viewX, viewY);
  return true;
}

Box viewport() { return {viewX, viewY, viewX + current->HDisplay, viewY + current->VDisplay}; }

void moveViewport(int x, int y) {
  viewX = std::clamp(x, 0, std::max(largest.x2 - current->HDisplay, 0));
  viewY = std::clamp(y, 0, std::max(largest.y2 - current->VDisplay, 0));
  if (!display() || !display()->screen.AdjustFrame || isAway()) return;
  XScreen& screen = display()->screen;
  if (screen.frameX0 == viewX && screen.frameY0 == viewY && screen.frameX1 == viewX + current->HDisplay - 1 &&
      screen.frameY1 == viewY + current->VDisplay - 1)
    return;
  screen.frameX0 = viewX, screen.frameX1 = viewX + current->HDisplay - 1;
  screen.frameY0 = viewY, screen.frameY1 = viewY + current->VDisplay - 1;
  screen.AdjustFrame(screen.index, viewX, viewY, 0);
  updatePointerWindow();  // which places the pointer's image anew
}

void setPanning(bool on) { panning = on; }
bool isPanning() { return panning; }

void followPointer(int x, int y) {
  if (!panning) return;
  const Box shown = viewport();
  const auto follow = [](int place, int first, int end) {
    return place < first ? place : place >= end ? first + place - end + 1 : first;
  };
  const int left = follow(x, shown.x1, shown.x2), top = follow(y, shown.y1, shown.y2);
  if (left != shown.x1 || top != shown.y1) moveViewport(left, top);
}

}  // namespace xserver
