// The chip's codes of GL's primitives, and which of them it draws with an emulation.
#pragma once

#include "client/core/forward.h"

enum PrimitiveEmulation : int { EMULATION_NONE = 0, EMULATION_STIPPLE = 1, EMULATION_POINTS = 2 };

extern "C" {
extern const std::uint32_t __TavikTCLprimToHwTable[10];  // by GL mode
extern const std::uint32_t MinCountTable[10];            // fewer vertices draw nothing
extern const std::uint32_t FixCountTable[10];            // ANDed with the count
int __TavikTCLPrimEmulationMode(ContextRecord* ctx, std::uint32_t code);
}

// How many of the vertices draw something, as GL counts them; the others are left out.
template <class Count>
Count wholeVertices(GLenum mode, Count count) {
  return mode == GL_TRIANGLES ? count - count % 3 : static_cast<Count>(count & FixCountTable[mode]);
}

// A primitive that is cut behind `count` vertices: the next part begins with the last `keep` of them, and the old part
// goes without the last `drop`. Loops, fans and polygons need their first vertex besides.
struct CutRule {
  std::uint32_t keep, drop;
};
inline CutRule cutRule(GLenum mode, std::uint32_t count) {
  switch (mode) {
    case GL_POINTS:
    case GL_LINES:
    case GL_TRIANGLES:
    case GL_QUADS: {
      const std::uint32_t rest = count - wholeVertices(mode, count);
      return {rest, rest};
    }
    case GL_TRIANGLE_STRIP:  // it must go on with an even triangle, or the winding changes
    case GL_QUAD_STRIP:
      return {2 + count % 2, count % 2};
    default:
      return {1, 0};
  }
}
inline bool returnsToFirstVertex(GLenum mode) { return mode == GL_TRIANGLE_FAN || mode == GL_POLYGON; }
