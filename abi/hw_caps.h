// Properties of the graphics card, as detected by the kernel module.
#pragma once

#include "abi/word.h"

enum HwCapsFlags : std::uint32_t {
  hwCapsWorkstation = 0x10,
  hwCapsStereoOutput = 0x20,
};

struct HwCapsRecord {
  std::uint32_t dwCaps;  // HwCapsFlags and others that only the drivers read
  std::uint16_t vendorId;
  std::uint16_t deviceId;
  std::uint16_t subsystemVendorId;
  std::uint16_t subsystemId;
  std::uint32_t dwTarnex_ID;  // board code
};
