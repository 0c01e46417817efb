#include "client/entry/screens/option_rows.h"

#include <filesystem>
#include <sstream>

#include "tools/settings_page.h"

namespace {

constexpr const char* headings[] = {"Performance and image quality",
                                    "Memory",
                                    "Display lists",
                                    "Troubleshooting",
                                    "Extensions",
                                    "Short names",
                                    "Driver development",
                                    "Two GPUs",
                                    "Recorded frames"};

TEST(OptionRows, MatchTheSettingsPage) {
  std::string wanted[std::size(headings)];
  for (const OptionRow& row : optionRows)
    wanted[int(row.section)] +=
        settingsRow(row.name, row.value == followsOthers ? "" : std::to_string(row.value), row.effect);
  for (std::size_t i = 0; i < std::size(headings); ++i) EXPECT_EQ(settingsUnder(headings[i]), wanted[i]) << headings[i];
}

std::string contentsOf(const std::string& path) {
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// readOption only takes options that have a row; the older functions take any name.
TEST(OptionRows, CoverAllOptionsThatAreRead) {
  const std::string page = contentsOf("docs/settings.md"), call = "getenv(\"";
  int variables = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator("client")) {
    const std::string path = entry.path();
    if (!path.ends_with(".cpp") || path.ends_with("_test.cpp") || path.ends_with("entry/screens/options.cpp") ||
        path.starts_with("client/on_machine") || path.starts_with("client/testing"))
      continue;
    const std::string source = contentsOf(path);
    for (const char* reader : {"ReadRegistry", "GetPanelDefault"})
      EXPECT_EQ(source.find(reader), std::string::npos) << path << " reads an option past its row";
    for (std::size_t at = 0; (at = source.find(call, at)) != std::string::npos; ++variables) {
      at += call.size();
      const std::string variable = source.substr(at, source.find('"', at) - at);
      EXPECT_NE(page.find("`" + variable + "`"), std::string::npos) << "docs/settings.md lacks " << variable;
    }
  }
  EXPECT_GT(variables, 4);
}

}  // namespace
