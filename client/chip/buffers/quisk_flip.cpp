// Page flips of full-screen drawables, on the displays of Quisk chips.
#include "client/context/chip/hook_routines.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/registers.h"
#include "client/context/entry/drawable.h"

namespace {

// Indexed by display controller.
constexpr std::uint32_t formatRegister[] = {0x6104, 0x6904}, addressRegister[] = {0x6110, 0x6910},
                        offsetRegister[] = {0x6148, 0x6948};

std::uint32_t displayFormat(const DrawBuf& surface) {
  const std::uint32_t tiles =
      (surface.tileFlags & TILE_MICRO ? 0x100000 : 0) | (surface.tileFlags & TILE_MACRO ? 0x200000 : 0);
  switch (surface.format) {
    case FORMAT_1555:
      return tiles | 0x001;
    case FORMAT_565:
      return tiles | 0x101;
    case FORMAT_8888:
      return tiles | 0x002;
    case FORMAT_4444:
      return tiles | 0x201;
    default:
      return tiles;
  }
}

}  // namespace

// Nothing calls it: swaps copy the back buffer.
extern "C" std::uint32_t* __QuiskFlipCRTC(GLDrawable* drawable, std::uint32_t* out) {
  const ChipDrawable& chip = drawable->chip;
  const FlipParameters& flip = chip.flip;
  *out++ = chip.cacheFlushHeader;
  *out++ = COLOR_CACHE_FLUSH_COPY;
  out = writeRegister(out, REG_WAIT_UNTIL, WAIT_2D_CLEAN | WAIT_3D_CLEAN);
  if (flip.waitFirst) out = writeFlipWait(out, flip.controllers);
  const DrawBuf* surface = drawable->modes->stereo && drawable->frontRight ? drawable->frontRight : drawable->front;
  for (std::uint32_t i = 0; i < 2; i++) {
    if (!flip.rewriteOffsets || !surface || !(flip.controllers >> i & 1)) continue;
    out = writeRegister(out, formatRegister[i], displayFormat(*surface));
    out = writeRegister(out, offsetRegister[i], chip.displayLayout[i]);
  }
  for (std::uint32_t i = 0; i < 2; i++)
    if (flip.controllers >> i & 1) out = writeRegister(out, addressRegister[i], flip.base);
  return flip.waitFirst ? out : writeFlipWait(out, flip.controllers);
}
