// Regions between the server's own kind and the one that drivers see.
#pragma once

#include "platform/driver_host/region.h"
#include "xf86window.h"

xserver::Region regionOf(const XRegion& region);
void storeRegion(XRegion& target, const xserver::Region& region);  // in place of what it holds
