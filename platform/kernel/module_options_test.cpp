#include "platform/kernel/module_options.h"

#include "tools/settings_page.h"

namespace {

TEST(ModuleOptions, MatchTheSettingsPage) {
  std::string wanted;
  for (const machine::ModuleOption& option : machine::moduleOptionRows)
    wanted += settingsRow(option.name, "0", option.effect);
  EXPECT_EQ(settingsUnder("Options of the kernel module"), wanted);
}

}  // namespace
