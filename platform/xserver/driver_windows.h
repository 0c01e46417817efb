// The display driver's copy of the window tree, for screens with overlay planes. There the driver's hooks move the
// contents of windows in and under the planes separately, together with the clients' back buffers. For that they need a
// record of every window.
#pragma once

#include <map>

#include "platform/xserver/records.h"
#include "xf86window.h"

namespace xserver {

void startDriverWindows();
void stopDriverWindows();
XWindow* driverWindow(Id id);  // null: it has no record

// Updates the driver's window records, whereupon the driver moves contents. Returns the newly exposed region of each
// window.
std::map<Id, Region> followWindows();
void noteDriverExposure(Id id, const XRegion& region);
void forgetDriverWindow(Id id);

}  // namespace xserver
