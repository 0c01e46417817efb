// Reads the tables of docs/settings.md, with which tests compare the options' rows.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <string>

// The rows of options under a heading.
inline std::string settingsUnder(const std::string& heading) {
  std::ifstream page("docs/settings.md");
  std::string rows;
  bool there = false;
  for (std::string line; std::getline(page, line);) {
    if (line.starts_with("## ")) there = line == "## " + heading;
    if (there && line.starts_with("| `")) rows += line + "\n";
  }
  return rows;
}

inline std::string settingsRow(std::string_view name, const std::string& value, std::string_view effect) {
  return "| `" + std::string(name) + "` | " + value + (value.empty() ? "| " : " | ") + std::string(effect) + " |\n";
}
