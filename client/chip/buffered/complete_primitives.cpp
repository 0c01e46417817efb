// Rounds vertex counts down to complete primitives: the rest draws nothing.
#include "client/chip/buffered/buffered_vertices.h"

namespace {

template <std::uint32_t minimum, std::uint32_t step>
std::uint8_t fix(TCLVertexCache* cache) {
  if (cache->count < minimum) return 0;
  cache->count -= cache->count % step;
  return 1;
}

}  // namespace

#define TRIMMERS(TRIMMER)      \
  TRIMMER(Points, 1, 1)        \
  TRIMMER(Lines, 2, 2)         \
  TRIMMER(LineLoop, 2, 1)      \
  TRIMMER(LineStrip, 2, 1)     \
  TRIMMER(Triangles, 3, 3)     \
  TRIMMER(TriangleStrip, 3, 1) \
  TRIMMER(TriFan, 3, 1)        \
  TRIMMER(Quads, 4, 4)         \
  TRIMMER(QuadStrips, 4, 2)    \
  TRIMMER(Polygon, 3, 1)

extern "C" {
#define TRIMMER(name, minimum, step) \
  std::uint8_t __glZOXTCLFix##name(TCLVertexCache* cache) { return fix<minimum, step>(cache); }
TRIMMERS(TRIMMER)
#undef TRIMMER

#define TRIMMER(name, minimum, step) __glZOXTCLFix##name,
std::uint8_t (*const __glFixPrimVertexCountTable[10])(TCLVertexCache* cache) = {TRIMMERS(TRIMMER)};
#undef TRIMMER
}
