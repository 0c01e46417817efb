// Stand in for the chip's part of a context and of a drawable: there is only the 2D engine.
#include "client/chip/packets.h"
#include "client/chip/registers.h"
#include "client/chip/tiled_address.h"
#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/pending/pending.h"

extern "C" {
int __TavikColorBlt2D(GLDrawable* drawable, BlitRequest* request);
PENDING std::size_t TavikContextSize() { return sizeof(ContextRecord); }
PENDING std::size_t TavikTextureStateSize() { return 0; }
PENDING void __TavikChipSpecificSettings(ContextRecord*) {}
PENDING void __TavikInitContext(ContextRecord* ctx) { ctx->chip.colorAddress = __TavikFBAddressMacrotiled; }
PENDING std::uint32_t __glZOXGetPipeCount(std::int32_t) { return 1; }
PENDING void __TavikInitDrawable(GLDrawable* drawable, void (*)(GLDrawable*)) {
  ChipDrawable& chip = drawable->chip;
  chip.hooks.colorBlt = __TavikColorBlt2D;
  chip.cacheFlushHeader = registerHeader(REG_COLOR_CACHE);
  chip.maxBlitWidth = chip.maxBlitHeight = 2048;
  chip.maxWidth = 4096;
}
PENDING void __TavikBindWinSysPktRoutinesCMM(GLDrawable*) {}
}
