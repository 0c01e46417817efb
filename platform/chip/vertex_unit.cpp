#include "platform/chip/units.h"
#include "platform/chip/vertex_state.h"

namespace chip {

void addVertexUnit(Decoder&) {}
std::shared_ptr<VertexState> makeVertexState() { return std::make_shared<VertexState>(); }
void beforeRegisters(Chip&, std::uint32_t, std::uint32_t) {}
void endOfBuffer(Chip&) {}

}  // namespace chip
