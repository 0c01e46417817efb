#pragma once

#include "platform/kernel/file.h"

namespace machine {

// Frees the shared pages of a file that is being closed. The process has already replaced them on its side, or has
// ended.
void releaseLockedPages(KernelDevice* device, FileState& state);

}  // namespace machine
