#pragma once

#include "platform/kernel/file.h"

namespace machine {

void forEachFile(void (*visit)(FileState&));

// Clients take the drawable lock for a moment at a time, without the kernel. This releases it if its holder has ended
// or is stopped, because all others would wait for it. Must be called every `drawableLockWatch` milliseconds.
constexpr int drawableLockWatch = 20;
void watchDrawableLock();

void updateAuthentication(FileState& state);
void releaseMagic(KernelDevice* device, FileState& state);

}  // namespace machine
