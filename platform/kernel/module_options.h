// The module's parameter text: "debug=3 caps=0x10".
//   debug       level of the kernel log: 1 prints debug lines, 3 traces the ioctls
//   caps        capability flags on top of those of the card
//   superflags  4: no stereo in hardware
#pragma once

#include <cstdint>
#include <string>

namespace machine {

extern std::string moduleOptions;  // before the module is loaded

// The first one that the module does not have or cannot read, with what it has. Empty: all are right.
std::string wrongModuleOption(const std::string& options);

}  // namespace machine
