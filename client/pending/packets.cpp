// Stand-ins for the command buffer: there is never room in it.
#include "client/chip/packets.h"

#include "client/pending/pending.h"

PENDING std::uint32_t* reserve(ContextRecord*, std::uint32_t) { return nullptr; }
PENDING void commit(ContextRecord*, std::uint32_t*) {}
