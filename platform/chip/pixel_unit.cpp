// The pixel half's entry: its registers, and the way a batch takes. Nothing is drawn yet.
#include "platform/chip/units.h"

namespace chip {

struct PixelState {};

void addPixelUnit(Decoder&) {}
std::shared_ptr<PixelState> makePixelState(Chip&) { return std::make_shared<PixelState>(); }
void drawBatch(Chip&, BatchPointer) {}
void finishPixels(Chip&) {}

}  // namespace chip
