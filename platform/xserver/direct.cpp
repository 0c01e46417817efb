#include "platform/xserver/direct.h"

#include <sched.h>
#include <xf86drm.h>

#include <algorithm>

#include "abi/ring.h"
#include "abi/sarea.h"
#include "client/entry/kernel_interface.h"
#include "platform/xserver/connection.h"
#include "platform/xserver/direct_device.h"
#include "platform/xserver/visuals.h"

namespace xserver {

DirectDevice device;

namespace {

bool chipMayRun = true;  // since the lock was taken, or since the server last waited
uint32_t lastStamp = 0, questions = 0;
std::array<Window*, sareaDrawables> stampOwners{};

void need(bool done, const char* what) {
  if (!done) throw std::runtime_error(what);
}

// The hardware lock is the server's from wake-up to sleep, so that no client draws while it does.
void takeHardwareLock() {
  if (!exchangeWord(&device.sarea->hardwareLock, device.context, device.context | hardwareLockHeld))
    tarnex_LockHardware(device.screen.fd, device.context);
  chipMayRun = true;
}

void releaseHardwareLock() {
  if (!exchangeWord(&device.sarea->hardwareLock, device.context | hardwareLockHeld, device.context))
    tarnex_UnlockHardware(device.screen.fd, device.context);
}

// Clients hold this word for a moment only, and the kernel clears it for those that die with it.
void takeDrawableLock() {
  while (!exchangeWord(&device.sarea->drawableLock, 0, device.lockId)) sched_yield();
}

void setStamp(int index) { device.sarea->drawables[index].stamp = ++lastStamp; }

void takeIndex(Window& window) {
  auto place = std::find(stampOwners.begin(), stampOwners.end(), nullptr);
  // With all places taken, the window that was asked for least recently asks again when it is drawn to.
  if (place == stampOwners.end()) {
    place = std::min_element(stampOwners.begin(), stampOwners.end(),
                             [](Window* a, Window* b) { return a->direct.asked < b->direct.asked; });
    (*place)->direct.index = -1;
  }
  *place = &window;
  window.direct.index = int(place - stampOwners.begin());
  setStamp(window.direct.index);
}

void dropDrawable(Window& window) {
  if (!window.direct.drawable) return;
  drmDestroyDrawable(device.screen.fd, window.direct.drawable);
  if (window.direct.index >= 0) {
    setStamp(window.direct.index);
    stampOwners[size_t(window.direct.index)] = nullptr;
  }
  if (device.fullScreen == &window) leaveFullScreen();
  window.direct = {};
}

}  // namespace

void startDirectRendering(int width, int height, uint32_t capabilities) {
  DriverScreen& screen = device.screen;
  screen.width = width;
  screen.height = height;
  screen.parameters.Capabilities = capabilities;
  device.busId = "PCI:1:0:0";
  screen.fd = drmOpen("mirvo", device.busId.c_str());
  need(screen.fd >= 0, "the graphics card's device cannot be opened");
  need(drmSetBusid(screen.fd, device.busId.c_str()) == 0, "the graphics card takes no bus id");
  findCard(screen);

  drm_handle_t handle;
  drmAddress address;
  need(drmAddMap(screen.fd, 0, sizeof(Sarea), DRM_SHM, DRM_CONTAINS_LOCK, &handle) == 0 &&
           drmMap(screen.fd, handle, sizeof(Sarea), &address) == 0,
       "there is no page to share with direct-rendering clients");
  device.sareaHandle = handle;
  device.sarea = static_cast<Sarea*>(address);
  *device.sarea = {};
  device.sarea->fullScreenWidth = width;
  device.sarea->fullScreenHeight = height;
  need(drmCreateContext(screen.fd, &device.context) == 0 && tarnex_GetLockID(screen.fd, &device.lockId) == 0,
       "the kernel module gives out no ids");
  takeHardwareLock();

  need(drmAddMap(screen.fd, screen.memoryAddress, screen.memorySize, DRM_FRAME_BUFFER, drmMapFlags(0), &handle) == 0 &&
           drmMap(screen.fd, handle, screen.memorySize, &address) == 0,
       "the video memory cannot be mapped");
  screen.memoryHandle = handle;
  startCard(screen);
  server.screen.surface = {static_cast<uint8_t*>(address), width, height, screen.pitch, 24};
  sampleCounts = screen.sampleCounts;
  sleepHooks = {takeHardwareLock, releaseHardwareLock};
}

void stopDirectRendering() {
  if (!device.sarea) return;
  stopCard(device.screen);
  releaseHardwareLock();
  drmClose(device.screen.fd);
  device = {};
}

void beginClipChange() {
  if (!device.sarea) return;
  // A client that reads clip lists holds the drawable lock and may want the hardware lock next.
  releaseHardwareLock();
  takeDrawableLock();
  takeHardwareLock();
}

void endClipChange() {
  if (device.sarea) exchangeWord(&device.sarea->drawableLock, device.lockId, 0);
}

void renewStamp(Window& window) {
  if (window.direct.index >= 0) setStamp(window.direct.index);
  if (device.fullScreen == &window) leaveFullScreen();
}

const std::vector<Surface>& hiddenSurfaces() { return device.screen.hidden; }

void waitForChip() {
  if (!device.sarea || !chipMayRun) return;
  waitForEngine();
  chipMayRun = false;
}

void forgetDirectWindow(Window& window) { dropDrawable(window); }

void releaseDirectRendering(Client& client) {
  for (auto& [id, resource] : server.resources) {
    if (resource.kind != Kind::Window) continue;
    auto& window = *static_cast<Window*>(resource.record.get());
    if (std::erase(window.direct.clients, &client) && window.direct.clients.empty()) dropDrawable(window);
  }
}

void leaveFullScreen() {
  device.fullScreen = nullptr;
  device.sarea->fullScreenOpen = 0;
}

uint32_t useDirectly(Window& window, Client& client) {
  if (!window.direct.drawable) {
    drm_drawable_t drawable;
    check(drmCreateDrawable(device.screen.fd, &drawable) == 0, BadAlloc);
    window.direct.drawable = drawable;
  }
  window.direct.clients.push_back(&client);
  return window.direct.drawable;
}

void stopUsing(Window& window, Client& client) {
  auto& clients = window.direct.clients;
  auto own = std::find(clients.begin(), clients.end(), &client);
  if (own == clients.end()) return;
  clients.erase(own);
  if (clients.empty()) dropDrawable(window);
}

DirectPlace describeDirectWindow(Window& window) {
  check(window.direct.drawable, BadValue, window.id);
  if (window.direct.index < 0) takeIndex(window);
  window.direct.asked = ++questions;
  int x = 0, y = 0;
  for (const Window* up = &window; up; up = up->parent) x += up->x + up->border, y += up->y + up->border;
  return {uint32_t(window.direct.index), device.sarea->drawables[window.direct.index].stamp, x, y, window.place.clip};
}

}  // namespace xserver
