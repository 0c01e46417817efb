#include "client/context/chip/device_ids.h"

#include <gtest/gtest.h>

#include <string>

#include "client/context/entry/device.h"

namespace {

TEST(DeviceIds, ClassAndCapabilities) {
  struct {
    std::uint32_t id;
    int chipClass;
    const char* support;
  } cases[] = {{0x7100, 3, "10100110010111110110001111111"},
               {0x4E44, 3, "10100110010011110001100000100"},
               {0x5144, 1, "00000010000010000000000000000"},
               {0x1234, 0, "00000000000010000000000000000"}};
  for (const auto& expected : cases) {
    EXPECT_EQ(DetermineAsicClass(expected.id), expected.chipClass);
    std::uint8_t flags[SUPPORT_COUNT] = {};
    __glZOXGetSpecificAsicSupport(expected.id, 0, flags);
    std::string support;
    for (const std::uint8_t flag : flags) support += flag ? '1' : '0';
    EXPECT_EQ(support.substr(0, 29), expected.support) << std::hex << expected.id;
  }
}

}  // namespace
