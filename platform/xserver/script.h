// Simulates the user with commands from a file, a pipe or standard input ("-"), one per line; see script_commands.def.
// Errors are reported on standard error, and the script continues.
#pragma once
#include <string>

namespace xserver {

bool playScript(const std::string& path);  // false: it cannot be opened

}  // namespace xserver
