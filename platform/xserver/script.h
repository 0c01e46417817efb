// Commands that play the person at the machine, one a line, from a file, a pipe or standard input ("-"). See
// script_commands.def. A line that cannot be run is named on standard error, and the script goes on.
#pragma once
#include <string>

namespace xserver {

bool playScript(const std::string& path);  // false: it cannot be read

}  // namespace xserver
