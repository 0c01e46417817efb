// The window tree as the display driver of a screen with planes sees it. What lies in the planes and what lies under
// them moves apart, and with it what clients keep in buffers of their own: that is the work of the driver's hooks,
// which look at records of their own for all windows.
#pragma once

#include <map>

#include "platform/xserver/records.h"
#include "xf86window.h"

namespace xserver {

void startDriverWindows();
void stopDriverWindows();
XWindow* driverWindow(Id id);  // null: it has no record

// Takes what has changed in the tree to the driver, which moves contents. Answers what it has found to be new of each
// window.
std::map<Id, Region> followWindows();
void noteDriverExposure(Id id, const XRegion& region);
void forgetDriverWindow(Id id);

}  // namespace xserver
