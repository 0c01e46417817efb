#include <gtest/gtest.h>

#include "display/pieces.h"

namespace {

TEST(ChipRevision, DependsOnTheChip) {
  const struct {
    std::uint32_t device, external, internal, code;
    const char* name;
  } cases[] = {{0x5A41, 7, 9, 1, "A11"},
               {0x5974, 0, 0, 255, "unknown ASIC"},
               {0x3150, 0x80, 3, 4, "A23"},
               {0x3150, 1, 3, 255, "unknown"},
               {0x4964, 0x81, 0, 129, "A12 Workstation"},
               {0x4964, 2, 0, 3, "A13"},
               {0x5834, 0x80, 0, 255, "unknown"},
               {0x5837, 0, 1, 2, "A12"},
               {0x4E4A, 0, 1, 2, "unknown ASIC"},
               {0x4150, 0, 12, 3, "A13"},
               {0x5B60, 0, 4, 3, "A12"},
               {0x4242, 5, 5, 3, "A13"},
               {0x4A50, 9, 1, 2, "A12"}};
  for (const auto& row : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << row.device);
    EXPECT_EQ(asicHwRevID2chipRev(row.device, row.external, row.internal), row.code);
    char name[16];
    chipRev2string(row.device, row.code, name);
    EXPECT_STREQ(name, row.name);
  }
}

}  // namespace
