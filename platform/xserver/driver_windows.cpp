#include "platform/xserver/driver_windows.h"

#include <unordered_map>
#include <utility>

#include "platform/driver_host/driver_regions.h"
#include "platform/xserver/direct.h"
#include "platform/xserver/display.h"

namespace xserver {
namespace {

XWindow* rootRecord = nullptr;
std::unordered_map<Id, XWindow*> records;  // all windows except the root
std::vector<XWindow*> gone;                // destroyed windows, children first
std::map<Id, Region> exposed;

// The server paints backgrounds itself.
void describe(const Window& window, XWindow& record) {
  record.bitGravity = window.bitGravity;
  record.winGravity = window.winGravity;
  record.background = X_BACKGROUND_NONE;
  record.borderIsPixel = window.edge.source == Fill::Pixel;
  record.borderPixel = window.edge.pixel;
}

// Updates size, position, border and stacking, each through the hook that a server calls for it. `below`: the next
// lower sibling.
void settle(const Window& window, XWindow* record, XWindow* below) {
  XServerScreen& screen = *record->screen;
  const bool resized = record->width != window.width || record->height != window.height;
  const bool moved = record->originX != window.x + window.border || record->originY != window.y + window.border;
  const bool bordered = record->borderWidth != window.border;
  if (bordered && !resized && !moved) screen.ChangeBorderWidth(record, window.border);
  record->borderWidth = window.border;
  if (resized)
    screen.ResizeWindow(record, window.x, window.y, window.width, window.height, below);
  else if (moved)
    screen.MoveWindow(record, window.x, window.y, below, bordered ? X_VT_OTHER : X_VT_MOVE);
  else if (record->nextSibling != below)
    DriverHost::now().restackWindow(record, below);
}

void follow(const Window& parent, XWindow* parentRecord) {
  DriverHost& host = DriverHost::now();
  XWindow* below = nullptr;
  for (const Window* child : parent.children) {
    if (child->inputOnly) continue;
    XWindow*& record = records[child->id];
    if (!record) record = host.addWindow(parentRecord, child->depth, {0, 0, 1, 1}, child->id);
    describe(*child, *record);
    if (record->mapped && (!child->mapped || record->parent != parentRecord)) host.unmapWindow(record);
    if (record->parent != parentRecord) host.reparentWindow(record, parentRecord);
    settle(*child, record, below);
    follow(*child, record);
    if (child->mapped && !record->mapped) host.mapWindow(record);
    below = record;
  }
}

}  // namespace

void startDriverWindows() {
  const Surface& surface = server.screen.surface;
  rootRecord = DriverHost::now().addWindow(
      nullptr, surface.depth, {0, 0, int16_t(surface.width), int16_t(surface.height)}, server.screen.root->id);
  DriverHost::now().mapWindow(rootRecord);
}

void stopDriverWindows() {
  if (XWindow* root = std::exchange(rootRecord, nullptr)) DriverHost::now().removeWindow(root);
  records.clear();
  gone.clear();
}

XWindow* driverWindow(Id id) {
  if (rootRecord && rootRecord->id == id) return rootRecord;
  auto found = records.find(id);
  return found == records.end() ? nullptr : found->second;
}

void forgetDriverWindow(Id id) {
  if (auto record = records.extract(id)) gone.push_back(record.mapped());
}

std::map<Id, Region> followWindows() {
  const Window& root = *server.screen.root;
  DriverHost& host = DriverHost::now();
  // Parents first: this also makes the windows in them unviewable.
  for (auto window = gone.rbegin(); window != gone.rend(); ++window)
    if ((*window)->viewable) host.unmapWindow(*window);
  for (XWindow* window : std::exchange(gone, {})) host.removeWindow(window);
  if (rootRecord->width != root.width || rootRecord->height != root.height) {
    rootRecord->width = root.width, rootRecord->height = root.height;
    xf86SetWindowSizes(rootRecord);
    display()->screen.EnableDisableFBAccess(display()->screen.index, !consoleIsActive());
  }
  follow(root, rootRecord);
  noteChipDrawing();
  return std::exchange(exposed, {});
}

void noteDriverExposure(Id id, const XRegion& region) { exposed[id] = unite(exposed[id], regionOf(region)); }

}  // namespace xserver
