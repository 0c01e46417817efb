// The kernel's side of the command ring, and what it owes to the others when one of its writers dies.
#pragma once

#include "platform/kernel/file.h"

namespace machine {

// For a writer that died with the hardware lock in its hands. It may have committed packets that the chip was never
// told of, and whose stamp nobody would count: the next writer would issue the same stamp again.
void finishSubmissionOfTheDead(KernelDevice* device);

// Waits, for a limited time, until the chip has done what was submitted before now.
void waitForSubmissions(KernelDevice* device);

// Gives back the indirect buffers of a client. They can be filled again when the chip has read all that is submitted.
void releaseIndirectBuffers(KernelDevice* device, std::uint32_t client);

// The ring goes with the X server that set it up.
void releaseCommandProcessor(KernelDevice* device, KeFile* file);

}  // namespace machine
