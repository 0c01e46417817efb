// Loads the kernel module into this process.
#pragma once

#include <string>

#include "kernel/module.h"
#include "platform/kernel/process.h"

namespace machine {

// Returns 0 or a negative error. The bus and the card must be set up before.
int loadModule(const std::string& options);
void unloadModule();

// Logs an error if memory is still allocated after the last file was closed.
void reportLostMemory();

}  // namespace machine
