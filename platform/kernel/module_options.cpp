#include "platform/kernel/module_options.h"

#include <cstdlib>
#include <sstream>

#include "kernel/module.h"

std::string machine::moduleOptions;

extern "C" {

std::uint32_t __ke_debuglevel = 0;

char* __ke_module_parm() { return machine::moduleOptions.data(); }

void drm_parse_options(const char* options) {
  if (!options) return;
  std::istringstream text(options);
  for (std::string option; text >> option;) {
    const std::size_t equals = option.find('=');
    const std::string name = option.substr(0, equals);
    const auto value = equals == std::string::npos
                           ? 1
                           : static_cast<std::uint32_t>(std::strtoul(option.c_str() + equals + 1, nullptr, 0));
    if (name == "debug") __ke_debuglevel = value;
    if (name == "caps") tarnex_device.caps.dwCaps |= value;
    if (name == "superflags") tarnex_SuperFlags = value;
  }
}
}
