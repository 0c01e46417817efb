// Which vertices make which element, and what happens to an element until it is a shape.
#pragma once

#include <cstdint>

#include "platform/chip/setup_state.h"
#include "platform/chip/vertex_stage.h"

namespace chip {

enum PrimitiveCode : std::uint32_t {
  codePoints = 1,
  codeLines = 2,
  codeLineStrip = 3,
  codeTriangles = 4,
  codeTriangleFan = 5,
  codeTriangleStrip = 6,
  codeLineLoop = 12,
  codeQuads = 13,
  codeQuadStrip = 14,
  codePolygon = 15,
};

struct Assembly {
  std::uint32_t code;
  const VertexRoom* vertices;
  std::uint32_t count;                   // of vertices or indices
  const std::uint32_t* index = nullptr;  // places in `vertices`; null: one after the other
  std::uint32_t done = 0;                // elements that were drawn already
  bool more = false;                     // vertices may follow: what needs the last one waits
  double run = 0;                        // the line strip's length so far, for stipples
};

std::uint32_t elementCount(const Assembly& assembly);
// How far the stipple is at each element, and behind them (`run`). Empty: it begins anew with each.
std::vector<double> patternRuns(Assembly& assembly, const SetupState& setup, const VertexFormat& format,
                                const View& view, std::uint32_t first, std::uint32_t end);

// Makes shapes of the elements from `first` to `end` - 1. `runs`, if any: how far the stipple is at each.
void assemble(const Assembly& assembly, const SetupState& setup, const VertexFormat& format, const View& view,
              std::uint32_t first, std::uint32_t end, const double* runs, PrimitiveBatch& to);

// Draws the whole elements that the vertices make, and moves `done` and `run` behind them.
void drawElements(Chip& chip, Assembly& assembly, const VertexFormat& format, const View& view);

}  // namespace chip
