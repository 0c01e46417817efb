// Primitives that cover pixels partially, because they are smooth or stippled. The chip draws them with a coverage
// texture (chip/programs/aa_stipple.h); if that finds no room, the software rasteriser draws (fallbacks.h).
#pragma once

#include <cstdint>

#include "client/core/forward.h"

struct Coverage {
  bool points;  // smooth
  bool smoothLines, stippledLines;
  bool polygons;  // stippled

  bool lines() const { return smoothLines || stippledLines; }
  bool any() const { return points || lines() || polygons; }
};

Coverage coverageOf(const ContextRecord* ctx);

// Smooth lines are rectangles with ends at right angles to the line; the stipple pattern runs along it. So are all
// lines in multisampled windows, whose samples smooth the edges.
enum class LineShape : std::uint8_t { aliased, smooth, sampled };
LineShape lineShape(const ContextRecord* ctx);
float sampledLineWidth(const ContextRecord* ctx);  // not rounded to whole pixels

// How points and lines are drawn if their fragments read the window position: across a wide point or line, the chip
// gives all fragments the position of its centre. So the CPU converts wide ones to quads, which the chip draws, and
// rasterises those that need the coverage texture. Other primitives are drawn as usual.
enum class CoveragePath : std::uint8_t { chip, quads, cpu };
CoveragePath coveragePath(const ContextRecord* ctx, GLenum primitive);
// Called before a draw checks whether validation is needed, since its primitive may have to be drawn in another of
// these ways than the last one.
void choosePrimitive(ContextRecord* ctx, GLenum primitive);

// Does each smooth point have a size of its own? Then the coverage texture has an image for each size. Code that passes
// such a size to the chip adds a pixel for the smooth edge.
bool pointSizesDiffer(const ContextRecord* ctx);
