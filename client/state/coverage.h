// Which primitives cover their pixels in part: by soft edges, or by the holes of a pattern. The chip draws them through
// a texture of coverage (chip/programs/aa_stipple.h); where that finds no room the processor draws (fallbacks.h).
#pragma once

#include <cstdint>

#include "client/core/forward.h"

struct Coverage {
  bool points;  // soft
  bool smoothLines, stippledLines;
  bool polygons;  // with holes

  bool lines() const { return smoothLines || stippledLines; }
  bool any() const { return points || lines() || polygons; }
};

Coverage coverageOf(const ContextRecord* ctx);

// Smooth lines are rectangles across their direction, along which their pattern runs. So are all lines in windows of
// several samples, which smooth their edges by themselves.
enum class LineShape : std::uint8_t { aliased, smooth, sampled };
LineShape lineShape(const ContextRecord* ctx);
float sampledLineWidth(const ContextRecord* ctx);  // need not be whole pixels

// Who draws points and lines whose fragments read their place in the window: across its points and lines the chip gives
// all fragments the place of the middle. So the processor makes quadrangles of wide ones, which the chip draws, and
// draws those by itself that need the texture of coverage. Other primitives keep to their road.
enum class PlaceRoad : std::uint8_t { chip, quadrangles, processor };
PlaceRoad placeRoad(const ContextRecord* ctx, GLenum primitive);
// To be called before a draw looks whether validation is due, since its primitive may have another such road than the
// last one's.
void choosePrimitive(ContextRecord* ctx, GLenum primitive);

// Does each smooth point bring a size of its own? Then their texture has a picture for each size. Code that gives the
// chip such a size adds a pixel for the soft edge.
bool pointsHaveAllSizes(const ContextRecord* ctx);
