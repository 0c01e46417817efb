// Derives modes and sync ranges from a display's EDID.
#include <cstdlib>

#include "display/modes/mode_lists.h"
#include "display/pieces.h"

namespace {

// In the order of their bits, starting with the lowest bit of the second byte.
constexpr XEdidStandard establishedTimings[16] = {{1280, 1024, 75}, {1024, 768, 75}, {1024, 768, 70}, {1024, 768, 60},
                                                  {1024, 768, 87},  {832, 624, 75},  {800, 600, 75},  {800, 600, 72},
                                                  {800, 600, 60},   {800, 600, 56},  {640, 480, 75},  {640, 480, 72},
                                                  {640, 480, 67},   {640, 480, 60},  {720, 400, 88},  {720, 400, 70}};

const XMode* findMonitorMode(const XScreen* screen, const XEdidStandard& timing) {
  for (const XMode* mode = screen->monitor->Modes; mode; mode = mode->next) {
    if (mode->HDisplay != timing.width || mode->VDisplay != timing.height || !mode->HTotal || !mode->VTotal) continue;
    const double refresh = mode->Clock * 1000.0 / mode->HTotal / mode->VTotal;
    if (static_cast<int>(refresh - timing.refresh) == 0) return mode;
  }
  return nullptr;
}

std::uint32_t flagsOf(const XEdidTiming& timing) {
  constexpr std::uint32_t polarities[4] = {0xA, 0x9, 0x6, 0x5};
  return (timing.interlaced ? X_MODE_INTERLACE : 0u) |
         (timing.sync == X_EDID_SEPARATE_SYNC ? polarities[timing.polarity & 3] : 0u);
}

XMode* modeOf(const XEdidTiming& timing) {
  XMode* mode = makeMode(ModeSize{timing.hActive, timing.vActive}, X_MODE_FROM_DRIVER);
  mode->HTotal = timing.hActive + timing.hBlank;
  mode->HSyncStart = timing.hActive + timing.hSyncOffset;
  mode->HSyncEnd = mode->HSyncStart + timing.hSyncWidth;
  mode->VTotal = timing.vActive + timing.vBlank;
  mode->VSyncStart = timing.vActive + timing.vSyncOffset;
  mode->VSyncEnd = mode->VSyncStart + timing.vSyncWidth;
  mode->Clock = timing.clock / 1000;
  mode->Flags = flagsOf(timing);
  return mode;
}

XMode* copyOf(const XMode* mode) {
  XMode* copy = makeMode(mode->name ? mode->name : "", X_MODE_FROM_DRIVER);
  char* name = copy->name;
  *copy = *mode;
  copy->name = name;
  copy->prev = copy->next = nullptr;
  copy->status = X_MODE_VALID;
  copy->type = X_MODE_FROM_DRIVER;
  return copy;
}

void unlinkInto(XMode* old, XMode* mode, XMode** first, XMode** last) {
  mode->prev = old->prev;
  mode->next = old->next;
  (mode->prev ? mode->prev->next : *first) = mode;
  (mode->next ? mode->next->prev : *last) = mode;
  freeMode(old);
}

}  // namespace

extern "C" {

// Inserts a mode into a list that begins with the largest one. Of two modes of the same size, the one with the higher
// clock is kept.
int SortModes(XMode* newMode, XMode** first, XMode** last) {
  XMode* before = *last;
  for (; before; before = before->prev) {
    if (before->HDisplay == newMode->HDisplay && before->VDisplay == newMode->VDisplay) {
      if (newMode->Clock > before->Clock)
        unlinkInto(before, newMode, first, last);
      else
        freeMode(newMode);
      return 0;
    }
    if (before->HDisplay >= newMode->HDisplay && before->VDisplay >= newMode->VDisplay) break;
  }
  newMode->prev = before;
  newMode->next = before ? before->next : *first;
  (newMode->prev ? newMode->prev->next : *first) = newMode;
  (newMode->next ? newMode->next->prev : *last) = newMode;
  return 1;
}

int AddAllDDCModes(XScreen* screen) {
  const XEdid* edid = screen->monitor->DDC;
  XMode *first = nullptr, *last = nullptr;
  int count = 0;
  for (const XEdidSection& section : edid->sections) {
    if (section.type != X_EDID_TIMING) continue;
    if (!section.timing.hActive || !section.timing.vActive) break;
    count += SortModes(modeOf(section.timing), &first, &last);
  }
  const auto addStandard = [&](const XEdidStandard& timing) {
    if (const XMode* mode = findMonitorMode(screen, timing)) count += SortModes(copyOf(mode), &first, &last);
  };
  for (const XEdidStandard& timing : edid->standard)
    if (timing.width) addStandard(timing);
  for (int i = 0; i < 16; i++)
    if ((edid->established[0] << 8 | edid->established[1]) >> i & 1) addStandard(establishedTimings[i]);
  closeRing(first, last);
  screen->modes = first;
  return count;
}

void UpdatePanelSize(XScreen* screen) {
  MolenScreenPrivate* record = screenRecord(screen);
  const XEdid* edid = screen->monitor->DDC;
  const auto isLarger = [&](int width, int height) { return width > record->panelXres && height > record->panelYres; };
  for (const XEdidSection& section : edid->sections) {
    const XEdidTiming& timing = section.timing;
    if (section.type != X_EDID_TIMING || !isLarger(timing.hActive, timing.vActive)) continue;
    record->panelXres = timing.hActive;
    record->panelYres = timing.vActive;
    record->DotClock = timing.clock / 1000;
    record->HBlank = timing.hBlank;
    record->HOverPlus = timing.hSyncOffset;
    record->HSyncWidth = timing.hSyncWidth;
    record->VBlank = timing.vBlank;
    record->VOverPlus = timing.vSyncOffset;
    record->VSyncWidth = timing.vSyncWidth;
  }
  for (const XEdidStandard& timing : edid->standard) {
    if (!isLarger(timing.width, timing.height)) continue;
    const XMode* mode = findMonitorMode(screen, timing);
    if (!mode) continue;
    record->panelXres = mode->HDisplay;
    record->panelYres = mode->VDisplay;
    record->DotClock = mode->Clock;
    record->HBlank = mode->HTotal - mode->HDisplay;
    record->HOverPlus = mode->HSyncStart - mode->HDisplay;
    record->HSyncWidth = mode->HSyncEnd - mode->HSyncStart;
    record->VBlank = mode->VTotal - mode->VDisplay;
    record->VOverPlus = mode->VSyncStart - mode->VDisplay;
    record->VSyncWidth = mode->VSyncEnd - mode->VSyncStart;
    record->SavedModeFlags = mode->Flags & 0x1F;  // polarities and interlacing
  }
  xf86DrvMsg(screen->index, X_INFO, "Panel size found from DDC: %dx%d\n", record->panelXres, record->panelYres);
}

void MolenSetSyncRangeFromEdid(XScreen* screen, int horizontal) {
  XMonitor* monitor = screen->monitor;
  const XEdid* edid = monitor->DDC;
  int& count = horizontal ? monitor->nHsync : monitor->nVrefresh;
  XRange* ranges = horizontal ? monitor->hsync : monitor->vrefresh;
  for (const XEdidSection& section : edid->sections) {
    if (section.type != X_EDID_RANGES) continue;
    const XEdidRanges& found = section.ranges;
    ranges[0] = horizontal
                    ? XRange{static_cast<float>(found.maximumHorizontal), static_cast<float>(found.minimumHorizontal)}
                    : XRange{static_cast<float>(found.maximumVertical), static_cast<float>(found.minimumVertical)};
    count = 1;
    return;
  }
  // Frequencies of the established timings, with the bits of the two bytes that require them.
  constexpr struct {
    float value;
    std::uint8_t first, second;
  } vertical[] = {{56, 0x02, 0}, {60, 0x01, 0x08}, {70, 0, 0x04}, {72, 0x08, 0x80}, {75, 0x04, 0x43}},
    lines[] = {{35.2f, 0x02, 0}, {37.5f, 0x04, 0}, {37.9f, 0x09, 0}, {46.9f, 0, 0x40},
               {48.1f, 0, 0x88}, {56.5f, 0, 0x04}, {60.0f, 0, 0x02}, {64.0f, 0, 0x01}};
  count = 0;
  const auto add = [&](const auto& table) {
    for (const auto& row : table)
      if (edid->established[0] & row.first || edid->established[1] & row.second)
        ranges[count++] = {row.value, row.value};
  };
  horizontal ? add(lines) : add(vertical);
}
}
