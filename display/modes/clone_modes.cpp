// Modes of the second controller when it shows a copy of the screen. Its display has its own options, which replace
// those in the monitor's record while modes are validated.
#include <algorithm>
#include <string>
#include <vector>

#include "display/modes/mode_lists.h"
#include "display/pieces.h"

namespace {

bool readRange(XScreen* screen, MolenOption option, const char* what, XRange& range) {
  const char* text = xf86GetOptValString(screen->options, option);
  float low, high;
  if (!text || std::sscanf(text, "%f-%f", &low, &high) != 2) return false;
  range = {high, low};
  xf86DrvMsg(screen->index, X_INFO, "%s for CloneMode from config file: %s\n", what, text);
  return true;
}

void replaceMonitorOptions(XScreen* screen) {
  XMonitor& monitor = *screen->monitor;
  const XMonitor own = monitor;
  monitor.DDC = nullptr;
  monitor.nHsync = readRange(screen, OPTION_HSYNC2, "HSync", monitor.hsync[0]);
  monitor.nVrefresh = readRange(screen, OPTION_VREFRESH2, "VRefresh", monitor.vrefresh[0]);
  monitor.DDC = gCRTC2.display ? gCRTC2.display->MonInfo : nullptr;
  if (monitor.DDC) {
    if (!monitor.nHsync) MolenSetSyncRangeFromEdid(screen, 1);
    if (!monitor.nVrefresh) MolenSetSyncRangeFromEdid(screen, 0);
  }
  if (monitor.nHsync && monitor.nVrefresh) return;
  XEdid* data = monitor.DDC;
  monitor = own;
  monitor.DDC = data;
}

void keepModes(XScreen* screen, int count) {
  MolenScreenPrivate* record = screenRecord(screen);
  ModeList list;
  const XMode* mode = screen->modes;
  for (int kept = 0; mode && kept < count; mode = mode->next == screen->modes ? nullptr : mode->next) {
    if (mode->status != X_MODE_VALID) continue;
    XMode* copy = makeMode(mode->name, mode->type);
    char* name = copy->name;
    *copy = *mode;
    copy->name = name;
    list.add(copy);
    kept++;
    xf86DrvMsg(screen->index, X_INFO, "Valid Clone Mode: %s\n", name);
  }
  record->CloneModes = record->CurrentCloneMode = list.first;
}

}  // namespace

extern "C" int MolenValidateCloneModes(XScreen* screen) {
  const MolenScreenPrivate* record = screenRecord(screen);
  XMode* own = screen->modes;
  screen->modes = nullptr;
  std::vector<const char*> names;
  for (const char* const* name = screen->display->modes; name && *name; name++) names.push_back(*name);
  std::string chosen;
  ModeSize size;
  if (const char* text = xf86GetOptValString(screen->options, OPTION_MODE2); text && parseSize(text, size)) {
    chosen = std::to_string(size.width) + "x" + std::to_string(size.height);
    if (names.empty()) names.push_back(nullptr);
    names[0] = chosen.c_str();
    xf86DrvMsg(screen->index, X_INFO, "Clone mode %s in config file is used\n", chosen.c_str());
  }
  names.push_back(nullptr);

  const XMonitor monitor = *screen->monitor;
  replaceMonitorOptions(screen);
  int count = screen->monitor->DDC ? MolenValidateDDCModes(screen, names.data(), 1) : 0;
  if (!count) {
    deleteModes(screen->modes);
    const XClockRange clocks = {static_cast<int>(record->MinPllFreq), static_cast<int>(record->MaxPllFreq) * 10, -1, 0,
                                0};
    const XModeLimits limits = {.pitches = nullptr,
                                .minimumPitch = 512,
                                .maximumPitch = 8192,
                                .pitchIncrement = 64 * screen->bitsPerPixel,
                                .minimumHeight = 128,
                                .maximumHeight = 2048,
                                .virtualX = screen->display->virtualX,
                                .virtualY = screen->display->virtualY,
                                .memory = static_cast<unsigned long>(screen->videoRam) * 1024};
    screen->progClock = 1;
    count = xf86ValidateModes(screen, screen->monitor->Modes, names.data(), &clocks, &limits);
  }
  if (count > 0) {
    xf86SetCrtcForModes(screen, 0);
    xf86PrintModes(screen);
    keepModes(screen, count);
  }
  deleteModes(screen->modes);
  deleteModes(screen->modePool);
  screen->modes = own;
  XEdid* data = screen->monitor->DDC;
  *screen->monitor = monitor;
  screen->monitor->DDC = data;
  return count;
}
