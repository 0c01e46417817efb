#include "platform/chip/blit_state.h"
#include "platform/chip/units.h"

namespace chip {

void addBlitUnit(Decoder&) {}
std::shared_ptr<BlitState> makeBlitState() { return std::make_shared<BlitState>(); }
void openClip(Chip&) {}

}  // namespace chip
