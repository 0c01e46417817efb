#include "display/screen/options.h"

#include "tools/settings_page.h"

namespace {

std::string valueText(const XOption& option) {
  const int value = molenOptionRows[option.token].value;
  if (value == noDefault) return "";
  if (option.type == X_OPTION_BOOLEAN) return value ? "on" : "off";
  return std::to_string(value);
}

TEST(Options, MatchTheSettingsPage) {
  std::string wanted;
  for (const XOption* option = MolenOptions; option->token >= 0; ++option)
    wanted += settingsRow(option->name, valueText(*option), molenOptionRows[option->token].effect);
  EXPECT_EQ(settingsUnder("Options of the display driver"), wanted);
}

}  // namespace
