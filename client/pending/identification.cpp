// Stands in for what the driver knows of the chips: no chip is one that it can draw on.
#include <cstring>

#include "client/chip/device_ids.h"
#include "client/entry/device.h"
#include "client/pending/pending.h"

extern "C" {
PENDING int DetermineAsicClass(std::uint32_t) { return 0; }
PENDING void __glZOXGetSpecificAsicSupport(std::uint32_t, std::uint32_t, std::uint8_t* support) {
  std::memset(support, 0, SUPPORT_COUNT);
}
}
