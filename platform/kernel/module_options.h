// The module's parameter text: "debug=3 caps=0x10".
#pragma once

#include <cstdint>
#include <string>

namespace machine {

struct ModuleOption {
  const char* name;
  const char* effect;  // docs/settings.md has the same rows
  void (*set)(std::uint32_t value);
};
constexpr int moduleOptionCount = 3;
extern const ModuleOption moduleOptionRows[moduleOptionCount];

extern std::string moduleOptions;  // to be set before the module is loaded

// A message about the first unknown or invalid option, which lists the known ones. Empty: all are valid.
std::string wrongModuleOption(const std::string& options);

}  // namespace machine
