// Clients that share texture memory. A living client deletes what a dead one has left in the shared lists, so each
// death is reported to one client. That is done when this client registers again.
#pragma once

#include "platform/kernel/file.h"

namespace machine {

void releaseTextureClients(KeFile* file);
// Does the death of this client still have to be reported?
bool isDeathUnreported(std::uint32_t id);

}  // namespace machine
