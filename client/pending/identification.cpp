// Stands in for what the driver knows of the chips: each is one that it can draw on, and has nothing special.
#include <cstring>

#include "client/chip/device_ids.h"
#include "client/entry/device.h"
#include "client/pending/pending.h"

extern "C" {
PENDING int DetermineAsicClass(std::uint32_t) { return 3; }
PENDING void __glZOXGetSpecificAsicSupport(std::uint32_t, std::uint32_t, std::uint8_t* support) {
  std::memset(support, 0, SUPPORT_COUNT);
}
}
