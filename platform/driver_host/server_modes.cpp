// The server's lists of modes.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "platform/driver_host/driver_host.h"
#include "platform/driver_host/monitor_modes.h"
#include "platform/mainboard/timings.h"

XMode modeOf(const DisplayTiming& timing) {
  const auto &h = timing.horizontal, &v = timing.vertical;
  return {.name = const_cast<char*>(timing.name),
          .Clock = timing.clock,
          .HDisplay = h[0],
          .HSyncStart = h[1],
          .HSyncEnd = h[2],
          .HTotal = h[3],
          .VDisplay = v[0],
          .VSyncStart = v[1],
          .VSyncEnd = v[2],
          .VTotal = v[3],
          .Flags = timing.positiveSync ? X_MODE_POSITIVE_HSYNC | X_MODE_POSITIVE_VSYNC
                                       : X_MODE_NEGATIVE_HSYNC | X_MODE_NEGATIVE_VSYNC};
}

std::deque<XMode> standardModes() {
  std::deque<XMode> modes;
  for (const DisplayTiming& timing : standardTimings) modes.push_back(modeOf(timing));
  return modes;
}

XMode* linkModes(std::deque<XMode>& modes) {
  for (std::size_t i = 0; i < modes.size(); i++) {
    modes[i].prev = i ? &modes[i - 1] : nullptr;
    modes[i].next = i + 1 < modes.size() ? &modes[i + 1] : nullptr;
  }
  return modes.empty() ? nullptr : &modes.front();
}

namespace {

double lineRate(const XMode& mode) { return double(mode.Clock) / mode.HTotal; }                  // kHz
double refreshOf(const XMode& mode) { return mode.Clock * 1000.0 / mode.HTotal / mode.VTotal; }  // Hz

// Is the value in one of the ranges? Without ranges a monitor accepts all.
bool isInRanges(double value, const XRange* ranges, int count) {
  constexpr double tolerance = 0.01;
  return count == 0 || std::any_of(ranges, ranges + count, [=](const XRange& range) {
           return value >= range.lo * (1 - tolerance) && value <= range.hi * (1 + tolerance);
         });
}

int pitchOf(int width, const XScreen* screen, const XModeLimits& limits) {
  const int step = std::max(limits.pitchIncrement / screen->bitsPerPixel, 1);
  return std::max((width + step - 1) / step * step, limits.minimumPitch);
}

bool canShow(const XScreen* screen, const XMode& mode, const XClockRange& clocks, const XModeLimits& limits) {
  const XMonitor& monitor = *screen->monitor;
  const int pitch = pitchOf(mode.HDisplay, screen, limits);
  const auto bytes = static_cast<unsigned long>(pitch) * static_cast<unsigned long>(mode.VDisplay) *
                     static_cast<unsigned long>(screen->bitsPerPixel / 8);
  return mode.Clock >= clocks.minimum && mode.Clock <= clocks.maximum &&
         (clocks.interlaceAllowed || !(mode.Flags & X_MODE_INTERLACE)) &&
         (clocks.doubleScanAllowed || !(mode.Flags & X_MODE_DOUBLE_SCAN)) &&
         isInRanges(lineRate(mode), monitor.hsync, monitor.nHsync) &&
         isInRanges(refreshOf(mode), monitor.vrefresh, monitor.nVrefresh) && pitch <= limits.maximumPitch &&
         mode.VDisplay >= limits.minimumHeight && mode.VDisplay <= limits.maximumHeight && bytes <= limits.memory &&
         (!limits.virtualX || mode.HDisplay <= limits.virtualX) &&
         (!limits.virtualY || mode.VDisplay <= limits.virtualY);
}

void append(XScreen* screen, const XMode& mode, int type) {
  auto* copy = static_cast<XMode*>(xf86NeverFail(sizeof(XMode)));
  *copy = mode;
  copy->name = xf86Duplicate(mode.name);
  copy->type = type;
  if (!screen->modes) {
    copy->prev = copy->next = copy;
    screen->modes = copy;
    return;
  }
  copy->next = screen->modes;
  copy->prev = screen->modes->prev;
  copy->prev->next = copy->next->prev = copy;
}

template <class Use>
void forEach(XMode* list, Use use) {
  XMode* mode = list;
  while (mode) {
    use(*mode);
    mode = mode->next == list ? nullptr : mode->next;
  }
}

}  // namespace

extern "C" {

int xf86ValidateModes(XScreen* screen, XMode* available, const char* const* names, const XClockRange* clocks,
                      const XModeLimits* limits) {
  while (screen->modes) xf86DeleteMode(&screen->modes, screen->modes);
  std::vector<std::string> wanted;
  for (; names && *names; names++) wanted.emplace_back(*names);
  const bool all = wanted.empty();
  if (all)
    forEach(available, [&](const XMode& mode) {
      if (std::ranges::find(wanted, mode.name) == wanted.end()) wanted.emplace_back(mode.name);
    });
  int count = 0;
  for (const std::string& name : wanted) {
    const XMode* best = nullptr;
    forEach(available, [&](const XMode& mode) {
      if (name == mode.name && canShow(screen, mode, *clocks, *limits) && (!best || refreshOf(mode) > refreshOf(*best)))
        best = &mode;
    });
    if (!best) {
      xf86DrvMsg(screen->index, X_INFO, "Not using mode \"%s\"\n", name.c_str());
      continue;
    }
    append(screen, *best, all ? 0 : X_MODE_FROM_USER);
    count++;
  }
  screen->virtualX = limits->virtualX;
  screen->virtualY = limits->virtualY;
  forEach(screen->modes, [&](const XMode& mode) {
    screen->virtualX = std::max(screen->virtualX, mode.HDisplay);
    screen->virtualY = std::max(screen->virtualY, mode.VDisplay);
  });
  screen->displayWidth = pitchOf(screen->virtualX, screen, *limits);
  return count;
}

void xf86PruneModes(XScreen* screen) {
  for (bool pruned = true; pruned;) {
    XMode* bad = nullptr;
    forEach(screen->modes, [&](XMode& mode) { bad = mode.status == X_MODE_VALID ? bad : &mode; });
    pruned = bad != nullptr;
    if (bad) xf86DeleteMode(&screen->modes, bad);
  }
}

void xf86SetCrtcForModes(XScreen* screen, int) {
  forEach(screen->modes, [](XMode& mode) {
    const int lines = mode.Flags & X_MODE_DOUBLE_SCAN ? 2 : 1;
    mode.CrtcHDisplay = mode.HDisplay;
    mode.CrtcHSyncStart = mode.HSyncStart;
    mode.CrtcHSyncEnd = mode.HSyncEnd;
    mode.CrtcHTotal = mode.HTotal;
    mode.CrtcVDisplay = mode.VDisplay * lines;
    mode.CrtcVSyncStart = mode.VSyncStart * lines;
    mode.CrtcVSyncEnd = mode.VSyncEnd * lines;
    mode.CrtcVTotal = mode.VTotal * lines;
  });
}

void xf86PrintModes(XScreen* screen) {
  forEach(screen->modes, [&](const XMode& mode) {
    xf86DrvMsg(screen->index, X_INFO, "Mode \"%s\": %d kHz\n", mode.name, mode.Clock);
  });
}

void xf86DeleteMode(XMode** list, XMode* mode) {
  if (!mode) return;
  const bool alone = mode->next == mode || (!mode->next && !mode->prev);
  if (*list == mode) *list = alone ? nullptr : mode->next;
  if (mode->prev && mode->prev != mode) mode->prev->next = mode->next;
  if (mode->next && mode->next != mode) mode->next->prev = mode->prev;
  xf86free(mode->name);
  xf86free(mode);
}
}
