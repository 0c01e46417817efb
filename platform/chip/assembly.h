// Primitive assembly: forms points, lines, triangles, quads and polygons from vertices, and applies clipping, culling
// and polygon modes until they consist of shapes.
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
  const VertexStorage* vertices;
  std::uint32_t count;                   // number of vertices, or of indices
  const std::uint32_t* index = nullptr;  // into `vertices`; null: these in order
  std::uint32_t done = 0;                // elements drawn so far
  bool more = false;                     // vertices may follow: loops are not closed, polygons not drawn
  double run = 0;                        // length of the line strip so far, in grid steps, for stipples
};

std::uint32_t elementCount(const Assembly& assembly);
// Returns the length of the line strip before each element and advances `run` past them. Empty: the stipple pattern
// restarts with each element.
std::vector<double> patternRuns(Assembly& assembly, const SetupState& setup, const VertexFormat& format,
                                const View& view, std::uint32_t first, std::uint32_t end);

// Appends the shapes of the elements `first` to `end` - 1 to a batch. `runs`: from patternRuns; null: it was empty.
void assemble(const Assembly& assembly, const SetupState& setup, const VertexFormat& format, const View& view,
              std::uint32_t first, std::uint32_t end, const double* runs, PrimitiveBatch& to);

// Draws the complete elements that have not been drawn yet, and advances `done` and `run` past them.
void drawElements(Chip& chip, Assembly& assembly, const VertexFormat& format, const View& view);

}  // namespace chip
