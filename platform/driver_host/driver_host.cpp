#include "platform/driver_host/driver_host.h"

#include <dlfcn.h>

#include <stdexcept>

#include "platform/driver_host/colormaps.h"
#include "platform/driver_host/monitor_modes.h"
#include "platform/driver_host/window_clips.h"

DriverHost* DriverHost::current = nullptr;

void* openDriver(const std::string& folder) {
  const auto open = [&](const char* name, int scope) {
    void* library = dlopen((folder + "/" + name).c_str(), RTLD_LAZY | scope);
    if (!library) throw std::runtime_error(dlerror());
    return library;
  };
  open("mirvodrm.so", RTLD_GLOBAL);  // stays loaded
  return open("mirvo_drv.so", RTLD_LOCAL);
}

DriverHost::DriverHost(const HostSetup& given) : setup(given) {
  current = this;
  for (const auto& [name, value] : setup.options)
    sectionOptions.push_back({name.c_str(), value.empty() ? nullptr : value.c_str()});
  sectionOptions.push_back({});
  for (const std::string& mode : setup.modes) modeNames.push_back(mode.c_str());
  modeNames.push_back(nullptr);
  for (int i = 0; i < setup.sections; i++)
    sections.push_back({.identifier = "Card",
                        .driver = "mirvo",
                        .chipset = setup.chipset,
                        .chipId = -1,
                        .videoRam = setup.videoRam,
                        .options = sectionOptions.data()});
}

DriverHost::~DriverHost() {
  for (const auto& one : screens)
    if (one->running.CloseScreen) close(one->screen.index);
  for (const auto& one : screens) {
    free(one->screen.index);
    while (one->screen.modes) xf86DeleteMode(&one->screen.modes, one->screen.modes);
    for (XOffscreenArea* area : one->areas) delete area;
  }
  for (const Entity& entity : entities)
    for (void* record : entity.privates) xf86free(record);
  for (XEdid* edid : displays) {
    xf86free(const_cast<std::uint8_t*>(edid->raw));
    xf86free(edid->vdif);
    xf86free(edid);
  }
  xf86free(visualPrivates);
  current = nullptr;
}

int DriverHost::load(XModuleData& module, int flags) {
  int major = 0, minor = 0;
  const std::size_t known = drivers.size();
  if (!module.setUp(&module, nullptr, &major, &minor)) return 0;
  for (std::size_t i = known; i < drivers.size(); i++) {
    drivers[i]->Identify(0);
    drivers[i]->Probe(drivers[i], flags);
  }
  return static_cast<int>(screens.size());
}

XScreen& DriverHost::screen(int index) const { return screens.at(static_cast<std::size_t>(index))->screen; }
XServerScreen& DriverHost::running(int index) const { return screens.at(static_cast<std::size_t>(index))->running; }

bool DriverHost::preInit(int index, int flags) {
  HostScreen& host = *screens.at(static_cast<std::size_t>(index));
  host.display = {modeNames.data(), setup.virtualX, setup.virtualY};
  host.monitor = {.id = "Monitor"};
  if (setup.hsync.hi > 0) host.monitor.nHsync = 1, host.monitor.hsync[0] = setup.hsync;
  if (setup.vrefresh.hi > 0) host.monitor.nVrefresh = 1, host.monitor.vrefresh[0] = setup.vrefresh;
  host.monitorModes = standardModes();
  host.monitor.Modes = linkModes(host.monitorModes);
  host.screen.configuredMonitor = &host.monitor;
  host.screen.display = &host.display;
  return host.screen.PreInit(&host.screen, flags);
}

namespace {
int closeLast(int index, XServerScreen* screen) {
  screen->CloseScreen = nullptr;
  screen->driver->running = nullptr;
  return 1;
}
void blockLast(int, void*, void*, void*) { DriverHost::now().blockCalls++; }
}  // namespace

bool DriverHost::start(int index) {
  HostScreen& host = *screens.at(static_cast<std::size_t>(index));
  host.running = {.index = index, .driver = &host.screen};
  host.running.CloseScreen = closeLast;
  host.running.BlockHandler = blockLast;
  startColormaps(host.running);
  startWindows(host.running);
  host.screen.running = &host.running;
  if (const XMode* mode = host.screen.currentMode) {
    host.screen.frameX1 = host.screen.frameX0 + mode->HDisplay - 1;
    host.screen.frameY1 = host.screen.frameY0 + mode->VDisplay - 1;
  }
  host.screen.vtSema = 1;
  return host.screen.ScreenInit(index, &host.running, 0, nullptr);
}

void DriverHost::close(int index) { running(index).CloseScreen(index, &running(index)); }
void DriverHost::free(int index) {
  XScreen& one = screen(index);
  if (one.driverRecord) one.FreeScreen(index, 0);
}
