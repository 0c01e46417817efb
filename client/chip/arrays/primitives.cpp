#include "client/context/chip/primitives.h"

#include "client/context/context.h"
#include "client/state/coverage.h"

namespace {

enum : std::uint32_t {
  POINTS = 1,
  LINES = 2,
  LINE_STRIP = 3,
  TRIANGLES = 4,
  FAN = 5,
  STRIP = 6,
  LINE_LOOP = 12,
  QUADS = 13,
  QUAD_STRIP = 14,
  POLYGON = 15
};

int emulationOf(const ContextRecord* ctx, std::uint32_t code) {
  switch (code) {
    case LINES:
    case LINE_STRIP:
    case LINE_LOOP:
      return coverageOf(ctx).lines() ? EMULATION_STIPPLE : EMULATION_NONE;
    case TRIANGLES:
    case FAN:
    case STRIP:
    case QUADS:
    case QUAD_STRIP:
    case POLYGON:
      return coverageOf(ctx).polygons ? EMULATION_STIPPLE : EMULATION_NONE;
    default:
      return ctx->attribs.point.attenuated || ctx->attribs.enables.flags[ENABLE_POINT_SPRITE] ? EMULATION_POINTS
                                                                                              : EMULATION_NONE;
  }
}

}  // namespace

extern "C" {
const std::uint32_t __TavikTCLprimToHwTable[10] = {1, 2, 12, 3, 4, 6, 5, 13, 14, 15};
const std::uint32_t MinCountTable[10] = {1, 2, 2, 2, 3, 3, 3, 4, 4, 3};
const std::uint32_t FixCountTable[10] = {~0u, ~1u, ~0u, ~0u, ~0u, ~0u, ~0u, ~3u, ~1u, ~0u};

int __TavikTCLPrimEmulationMode(ContextRecord* ctx, std::uint32_t code) { return emulationOf(ctx, code); }
}
