#pragma once

#include "platform/kernel/file.h"

namespace machine {

void forEachFile(void (*visit)(FileState&));

void updateAuthentication(FileState& state);
void forgetMagicOf(KernelDevice* device, FileState& state);

}  // namespace machine
