#include "platform/kernel/module_options.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>

#include "kernel/module.h"

std::string machine::moduleOptions;

extern "C" {
std::uint32_t __ke_debuglevel = 0;
}

using machine::ModuleOption;

constexpr ModuleOption machine::moduleOptionRows[moduleOptionCount] = {
    {"debug", "the kernel log's level: 1 has debug lines, 3 each ioctl",
     [](std::uint32_t value) { __ke_debuglevel = value; }},
    {"caps", "capability bits on top of the card's: 16 those of a workstation, with overlay planes, 32 stereo",
     [](std::uint32_t value) { tarnex_device.caps.dwCaps |= value; }},
    {"superflags", "4: no stereo in hardware", [](std::uint32_t value) { tarnex_SuperFlags = value; }},
};

namespace {

// Null: no such option, or its value is not a number of 32 bits.
const ModuleOption* read(const std::string& text, std::uint32_t& value) {
  const std::size_t equals = std::min(text.find('='), text.size());
  const std::string number = equals < text.size() ? text.substr(equals + 1) : "1";
  char* end = nullptr;
  const unsigned long wide = std::strtoul(number.c_str(), &end, 0);
  value = static_cast<std::uint32_t>(wide);
  for (const ModuleOption& option : machine::moduleOptionRows)
    if (text.substr(0, equals) == option.name) return number.empty() || *end || value != wide ? nullptr : &option;
  return nullptr;
}

std::string known() {
  std::string names;
  for (const ModuleOption& option : machine::moduleOptionRows)
    names += std::string(names.empty() ? " " : ", ") + option.name + "=N";
  return names;
}

}  // namespace

std::string machine::wrongModuleOption(const std::string& options) {
  std::istringstream text(options);
  std::uint32_t value;
  for (std::string option; text >> option;)
    if (!read(option, value)) return option + ": the kernel module has" + known();
  return "";
}

extern "C" {

char* __ke_module_parm() { return machine::moduleOptions.data(); }

void drm_parse_options(const char* options) {
  if (!options) return;
  std::istringstream text(options);
  std::uint32_t value;
  for (std::string word; text >> word;)
    if (const ModuleOption* option = read(word, value)) option->set(value);
}
}
