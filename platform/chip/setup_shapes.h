// Triangles, lines and points as shapes with edges and planes, ready for the pixel half.
#pragma once

#include "platform/chip/setup_state.h"

namespace chip {

// What the shapes of one element have in common.
struct Drawn {
  const Vertex* flat;  // its colours are those of the whole element
  Face face = front;
  double depthOffset = 0;
};

// Twice the area, in square grid steps; above 0 for corners that go clockwise on the target.
inline double areaOf(const Vertex& a, const Vertex& b, const Vertex& c) {
  return static_cast<double>(std::int64_t{b.x - a.x} * (c.y - a.y) - std::int64_t{c.x - a.x} * (b.y - a.y));
}

// The depth offset for a polygon's face, from its slope: the plane through three of its vertices.
double depthOffset(const SetupState& state, Face face, const Vertex& a, const Vertex& b, const Vertex& c);

void addTriangle(const SetupState& state, PrimitiveBatch& to, const Vertex& first, const Vertex& second,
                 const Vertex& third, const Drawn& drawn);
// `run`: grid steps that the strip has behind it, for stipples.
void addLine(const SetupState& state, PrimitiveBatch& to, const Vertex& a, const Vertex& b, const Drawn& drawn,
             double run);
double lineLength(const SetupState& state, const Vertex& a, const Vertex& b);
void addPoint(const SetupState& state, PrimitiveBatch& to, const Vertex& at, const Drawn& drawn);

}  // namespace chip
