// Stand in for the chip's part of a context: it has none.
#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/pending/pending.h"

extern "C" {
PENDING std::size_t TavikContextSize() { return sizeof(ContextRecord); }
PENDING std::size_t TavikTextureStateSize() { return 0; }
PENDING void __TavikChipSpecificSettings(ContextRecord*) {}
PENDING void __TavikInitContext(ContextRecord*) {}
PENDING std::uint32_t __glZOXGetPipeCount(std::int32_t) { return 1; }
}
