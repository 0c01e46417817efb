// Mutexes, clients, contexts and drawables are named from one space of numbers: the hardware lock and the owner words
// of the indirect buffers take any of them. None is 0 or reaches bit 30, and none is used again while a client may know
// it.
#pragma once

#include "platform/kernel/file.h"

namespace machine {

std::uint32_t newId();
void freeId(std::uint32_t id);

void forgetContextsOf(KernelDevice* device, KeFile* file);  // and its drawables
void forgetMutexesOf(KernelDevice* device, FileState& state);
bool ownsMutex(KernelDevice* device, const FilePrivate* file, std::uint32_t id);

}  // namespace machine
