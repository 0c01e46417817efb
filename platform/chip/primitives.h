// The border between the geometry half and the pixel half of the chip.
//
// Who does what. The geometry half (command_processor, blit_*, vertex_*, setup_*): packets, ring, stamps, the 2D
// engine, vertex fetch, vertex programs, clipping, viewport, primitive assembly, culling, polygon modes, points and
// lines as shapes, face colours, flat shading, depth offset, generated texture coordinates, fog amount. The pixel half
// (pixel_*, texture_*, fragment_*): scissor and clip rectangles, coverage of samples, interpolation, routing, fragment
// programs, textures, fog mix, alpha test, depth and stencil, blending, multisampling and resolve, occlusion counts,
// and the registers and opcodes 0x32, 0x37, 0x38 that belong to these.
//
// The geometry half hands over batches of primitives in stream order through Chip::drawPrimitives. The pixel half may
// keep batches and draw them later, as long as it reads its registers when it gets them: finishDrawing is called before
// any other access to memory (a wait, a cache write-back, a 2D operation, the end of a submission).
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "platform/chip/for_others.h"

namespace chip {

// A value that runs linearly over the screen: at the sample position (x, y) in pixels it is
// value + dx * (x - originX) + dy * (y - originY), with the primitive's origin.
struct Plane {
  float value, dx, dy;
};

// A sample lies inside when a * x + b * y + c >= 0 for every edge, x and y in grid steps (12 or 16 a pixel), from the
// left and top of the render target, without the guard-band bias. Exact in integers: the rule for ties is already in c.
struct Edge {
  std::int32_t a, b;
  std::int64_t c;
};

struct Primitive {
  enum Shape : std::uint8_t { triangle, line, rectangle };  // what it was drawn as; a rectangle has upright edges
  Shape shape;
  std::uint8_t edgeCount;  // 3 or 4
  bool back;               // shows its back face: back stencil fields apply
  bool perspective;        // the components in `divided` are value / w; multiply them by 1 / oneOverW
  std::uint64_t divided;   // bit i: component i
  // Every sample inside has left <= x < right and top <= y < bottom, in whole pixels. Not cut to any scissor and may
  // lie wholly or partly outside of the target.
  std::int32_t left, top, right, bottom;
  std::array<Edge, 4> edges;
  float originX, originY;  // in pixels
  // Depth in steps of the 24-bit buffer, offset included: truncate, and limit to 0 ... 0xFFFFFF. Kept in double, for
  // equal vertices must give equal depth in every draw.
  double depth, depthDx, depthDy;
  Plane oneOverW;
  std::uint32_t firstPlane;  // of PrimitiveBatch::planes: one for each component
};

// What the primitives of one batch carry, in this order: the colours (r, g, b, a each), the components of the texture
// sets from set 0 on, the fog amount.
struct Components {
  std::uint8_t colours = 0;             // 0 to 2: those of the visible face that the vertices have, packed
  std::array<std::uint8_t, 8> inSet{};  // 0, 2, 3 or 4 for each texture set, generated ones included
  std::uint8_t texture = 0;             // their sum
  bool fog = false;                     // amount, 0 none to 1 full, already scaled
  std::uint8_t textureStart() const { return 4 * colours; }
  std::uint8_t fogIndex() const { return 4 * colours + texture; }
  std::uint8_t count() const { return 4 * colours + texture + fog; }
  bool operator==(const Components&) const = default;
};

struct PrimitiveBatch {
  std::uint32_t grid = 12;  // steps a pixel
  Components components;
  ForOthers<Primitive> primitives;  // in drawing order
  ForOthers<Plane> planes;
};

// Batches come and go by the thousand; their memory is kept for the next ones.
struct GiveBatchBack {
  void operator()(PrimitiveBatch* batch) const;
};
using BatchPointer = std::unique_ptr<PrimitiveBatch, GiveBatchBack>;
BatchPointer takeBatch();  // empty

}  // namespace chip
