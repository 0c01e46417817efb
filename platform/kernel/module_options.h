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

extern std::string moduleOptions;  // before the module is loaded

// The first one that the module does not have or cannot read, with what it has. Empty: all are right.
std::string wrongModuleOption(const std::string& options);

}  // namespace machine
