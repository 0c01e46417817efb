// Clients that share texture memory. What a dead client leaves in the shared lists is deleted by one that lives, so
// each death is told once; it counts as told when that client comes back for more.
#pragma once

#include "platform/kernel/file.h"

namespace machine {

void forgetTexturesOf(KeFile* file);
// Whether a client that may have died is still to be told of.
bool isAwaitedTexture(std::uint32_t id);

}  // namespace machine
