#include "client/context/chip/primitives.h"

#include "client/context/context.h"
#include "client/state/coverage.h"

namespace {

int emulationOf(const ContextRecord* ctx, std::uint32_t code) {
  switch (code) {
    case PRIMITIVE_LINES:
    case PRIMITIVE_LINE_STRIP:
    case PRIMITIVE_LINE_LOOP:
      return coverageOf(ctx).lines() ? EMULATION_STIPPLE : EMULATION_NONE;
    case PRIMITIVE_TRIANGLES:
    case PRIMITIVE_TRIANGLE_FAN:
    case PRIMITIVE_TRIANGLE_STRIP:
    case PRIMITIVE_QUADS:
    case PRIMITIVE_QUAD_STRIP:
    case PRIMITIVE_POLYGON:
      return coverageOf(ctx).polygons ? EMULATION_STIPPLE : EMULATION_NONE;
    default:
      return ctx->attribs.point.attenuated || ctx->attribs.enables.flags[ENABLE_POINT_SPRITE] ? EMULATION_POINTS
                                                                                              : EMULATION_NONE;
  }
}

}  // namespace

extern "C" {
const std::uint32_t __TavikTCLprimToHwTable[10] = {
    PRIMITIVE_POINTS,         PRIMITIVE_LINES,        PRIMITIVE_LINE_LOOP, PRIMITIVE_LINE_STRIP, PRIMITIVE_TRIANGLES,
    PRIMITIVE_TRIANGLE_STRIP, PRIMITIVE_TRIANGLE_FAN, PRIMITIVE_QUADS,     PRIMITIVE_QUAD_STRIP, PRIMITIVE_POLYGON};
const std::uint32_t MinCountTable[10] = {1, 2, 2, 2, 3, 3, 3, 4, 4, 3};
const std::uint32_t FixCountTable[10] = {~0u, ~1u, ~0u, ~0u, ~0u, ~0u, ~0u, ~3u, ~1u, ~0u};

int __TavikTCLPrimEmulationMode(ContextRecord* ctx, std::uint32_t code) { return emulationOf(ctx, code); }
}
