#include "platform/gl/displays.h"

#include <X11/Xlib.h>

#include <algorithm>
#include <mutex>

#include "abi/glx_wire.h"
#include "client/core/fork_safe_mutex.h"
#include "platform/gl/contexts.h"
#include "platform/gl/drawables.h"
#include "platform/gl/driver.h"
#include "platform/gl/visuals.h"

namespace {

// Guards the list and what starting a screen adds to its record. Never held while the driver runs or the X server is
// asked: another thread may need it between XLockDisplay and XUnlockDisplay.
ForkSafeMutex mutex;
std::vector<std::shared_ptr<DisplayRecord>> displays;  // open ones

// Null: not in the list. The caller holds `mutex`.
std::shared_ptr<DisplayRecord> findInList(const Display* display) {
  const auto found = std::ranges::find(displays, display, [](const auto& record) { return record->display.load(); });
  return found == displays.end() ? nullptr : *found;
}

int closeDisplay(Display* display, XExtCodes*) {
  const std::shared_ptr<DisplayRecord> record = findKnownDisplay(display);
  if (!record) return 0;
  forgetDrawables(display);
  destroyContexts(display);
  {
    std::lock_guard lock(mutex);
    std::erase(displays, record);
  }
  if (record.use_count() > 1) record->display = nullptr;  // another thread has a context current
  return 0;
}

}  // namespace

DisplayRecord::~DisplayRecord() {
  for (size_t i = 0; i < screenRecords.size(); ++i) {
    const DriScreenRecord& driver = screenRecords[i].driver;
    if (driver.driverScreen) driver.destroyScreen(display, int(i), driver.driverScreen);
  }
}

std::shared_ptr<DisplayRecord> findKnownDisplay(Display* display) {
  std::lock_guard lock(mutex);
  return findInList(display);
}

DisplayRecord* findDisplay(Display* display) {
  if (!display) return nullptr;
  if (const auto known = findKnownDisplay(display)) return known->glx.present ? known.get() : nullptr;

  const auto made = std::make_shared<DisplayRecord>();
  made->display = display;
  made->glx = findExtension(display, glxExtensionName);
  made->direct = findExtension(display, driExtensionName);
  made->screenRecords.resize(size_t(ScreenCount(display)));
  for (size_t i = 0; i < made->screenRecords.size(); ++i) {
    ScreenRecord& screen = made->screenRecords[i];
    screen.visuals = readVisuals(display, made->glx, int(i));
    made->screenConfigs.push_back({screen.visuals.data(), int32_t(screen.visuals.size())});
  }
  made->screens = made->screenConfigs.data();

  {
    std::lock_guard lock(mutex);
    if (const auto other = findInList(display))  // another thread has added it meanwhile
      return other->glx.present ? other.get() : nullptr;
    displays.push_back(made);
  }
  callBeforeClosing(display, closeDisplay);
  return made->glx.present ? made.get() : nullptr;
}

ScreenRecord* startScreen(Display* display, int number) {
  DisplayRecord* record = findDisplay(display);
  if (!record || number < 0 || size_t(number) >= record->screenRecords.size()) return nullptr;
  ScreenRecord& screen = record->screenRecords[size_t(number)];
  {
    std::lock_guard lock(mutex);
    if (screen.started) return &screen;
  }
  // Another thread may start the screen as well. The driver then fills in the same values twice.
  void* const driverScreen = startDriver(display, number, &screen);
  // Registered again: Xlib calls the latest hook first, and the driver's screens must be destroyed before the driver's
  // own hook removes records that they use.
  callBeforeClosing(display, closeDisplay);

  std::unique_lock lock(mutex);
  if (screen.started) {
    lock.unlock();
    if (driverScreen) screen.driver.destroyScreen(display, number, driverScreen);
    return &screen;
  }
  screen.started = true;
  screen.driver.driverScreen = driverScreen;
  for (const GlxVisualConfig& visual : screen.visuals)
    if (!(visual.flags & glxVisualRefused)) screen.configs.push_back({&visual, number, true});
  if (!driverScreen) return &screen;
  const DriverScreenHead* head = static_cast<DriScreenHead*>(driverScreen)->driver;
  if (!head || head->hooks.version != pbufferHooksVersion) return &screen;
  screen.pbuffers = &head->hooks;
  for (int i = 0; i < head->configCount; ++i) screen.configs.push_back({&head->configs[i], number, false});
  return &screen;
}

bool isConfig(const __GLXFBConfigRec* config) {
  std::lock_guard lock(mutex);
  for (const auto& record : displays)
    for (const ScreenRecord& screen : record->screenRecords)
      for (const __GLXFBConfigRec& known : screen.configs)
        if (&known == config) return true;
  return false;
}

const __GLXFBConfigRec* ScreenRecord::find(unsigned long visualId) const {
  for (const __GLXFBConfigRec& config : configs)
    if (config.visual->visualId == visualId) return &config;
  return nullptr;
}

extern "C" {

GlxDisplayRecord* __glXInitialize(Display* display) { return findDisplay(display); }

DriScreenRecord* __glXFindDRIScreen(Display* display, int screen) {
  const std::shared_ptr<DisplayRecord> record = findKnownDisplay(display);
  if (!record || screen < 0 || size_t(screen) >= record->screenRecords.size()) return nullptr;
  return &record->screenRecords[size_t(screen)].driver;
}

}  // extern "C"
