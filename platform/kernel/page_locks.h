#pragma once

#include "platform/kernel/file.h"

namespace machine {

// The pages of a process that has closed its file are ordinary memory again on its side; here they are given back.
void forgetLockedPagesOf(KernelDevice* device, FileState& state);

}  // namespace machine
