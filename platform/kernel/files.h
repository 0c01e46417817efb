#pragma once

#include "platform/kernel/file.h"

namespace machine {

void forEachFile(void (*visit)(FileState&));

// Clients take the drawable lock without the kernel, for a moment at a time. One that has ended or stands still loses
// it, or all others would wait for it. Call this every `drawableLockWatch` milliseconds.
constexpr int drawableLockWatch = 20;
void watchDrawableLock();

void updateAuthentication(FileState& state);
void forgetMagicOf(KernelDevice* device, FileState& state);

}  // namespace machine
