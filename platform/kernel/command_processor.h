// The kernel's side of the command ring, and what it owes to the others when one of its writers dies.
#pragma once

#include "platform/kernel/file.h"

namespace machine {

// For a client that died while it held the hardware lock. It may have written packets into the ring without telling the
// chip, and without counting their stamp: the next client would issue the same stamp again.
void finishSubmissionOfTheDead(KernelDevice* device);

// Waits, for a limited time, until the chip has done what was submitted before now.
void waitForSubmissions(KernelDevice* device);

// Gives back the indirect buffers of a client. They can be filled again when the chip has read all that is submitted.
void releaseIndirectBuffers(KernelDevice* device, std::uint32_t client);

// The ring goes with the X server that set it up.
void releaseCommandProcessor(KernelDevice* device, KeFile* file);

}  // namespace machine
