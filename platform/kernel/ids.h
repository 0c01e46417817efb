// Mutexes, clients, contexts and drawables share one ID space, because the hardware lock and the owner words of the
// indirect buffers can hold any of them. IDs are not 0, fit 30 bits, and are not reused while a client may know them.
#pragma once

#include "platform/kernel/file.h"

namespace machine {

std::uint32_t newId();
void freeId(std::uint32_t id);

void releaseContexts(KernelDevice* device, KeFile* file);  // and its drawables
void releaseMutexes(KernelDevice* device, FileState& state);
bool ownsMutex(KernelDevice* device, const FilePrivate* file, std::uint32_t id);

}  // namespace machine
