#include "client/core/chip_entries.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace {

// If the driver lacks a routine of the list, it does not link. This tests the reverse: a routine that is missing in the
// list.
TEST(ChipEntries, ListContainsAllRoutines) {
  constexpr const char* endings[] = {"", "InsertTIMMO", "CompareTIMMO", "InsertTIMMOEXTREME", "CompareTIMMOEXTREME"};
  struct Row {
    const char* name;
    const char* asked;  // indices into `endings`
  };
  static constexpr Row rows[] = {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct, chip) \
  {#name, GL_CHIP_##chip("0", "1", "2", "34") ""},
#include "client/core/gl_entries.def"
#undef GL_ENTRY
  };
  int found = 0;
  for (const Row& row : rows)
    for (int i = 0; i < 5; ++i) {
      const std::string routine = std::string("__glim_TavikTCL") + row.name + endings[i];
      if (!dlsym(RTLD_DEFAULT, routine.c_str())) continue;
      ++found;
      EXPECT_TRUE(std::strchr(row.asked, '0' + i)) << routine;
    }
  EXPECT_GT(found, 0);
}

}  // namespace
