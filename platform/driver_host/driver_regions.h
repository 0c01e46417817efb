// Conversion between the server's own regions and those of the driver interface.
#pragma once

#include "platform/driver_host/region.h"
#include "xf86window.h"

xserver::Region regionOf(const XRegion& region);
void storeRegion(XRegion& target, const xserver::Region& region);  // replaces the target's boxes
