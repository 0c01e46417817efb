// Loads the kernel module into this process and carries calls into it.
#pragma once

#include <string>

#include "kernel/module.h"
#include "platform/kernel/process.h"

namespace machine {

// 0 or a negative error. The bus and the card are there before.
int loadModule(const std::string& options);
void unloadModule();

// After the last file closed nothing is in use any more; what still is goes to the log as an error.
void reportLostMemory();

}  // namespace machine
