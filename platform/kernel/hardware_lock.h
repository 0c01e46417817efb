// The hardware lock: a word that the X server and all clients share. Its last holder can take it again without a call.
// Any other client calls the kernel, which therefore knows the holder: it releases the lock of a process that has
// ended, and continues a stopped one (Ctrl-Z) until that releases the lock.
#pragma once

#include "platform/kernel/file.h"

namespace machine {

// Ends blocked calls for the lock on files that are being closed.
void interruptLockWaiters();

void releaseLockOfFile(KernelDevice* device, KeFile* file);

void forgetHardwareLock(KernelDevice* device);

}  // namespace machine
