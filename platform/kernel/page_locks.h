#pragma once

#include "platform/kernel/file.h"

namespace machine {

// Frees the shared pages of a file that is being closed. On its side, the process has already replaced them.
void forgetLockedPagesOf(KernelDevice* device, FileState& state);

}  // namespace machine
