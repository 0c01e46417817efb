// The hardware lock: a word that the X server and all clients share. Its last holder takes it
// again without a call. Any other client asks the kernel, which so knows the holder: it takes the lock from one that
// has ended, and lets one that is stopped (Ctrl-Z) run on until it gives the lock back.
#pragma once

#include "platform/kernel/file.h"

namespace machine {

// Calls that wait for the lock on behalf of a closing file give up.
void interruptLockWaiters();

void releaseLockOfFile(KernelDevice* device, KeFile* file);

void forgetHardwareLock(KernelDevice* device);

}  // namespace machine
