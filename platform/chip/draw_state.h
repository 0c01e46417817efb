// All that the registers say about how fragments become pixels, decoded once for the draws that share it.
#pragma once

#include <memory>
#include <utility>

#include "platform/chip/blending.h"
#include "platform/chip/depth_stencil.h"
#include "platform/chip/fragment_program.h"
#include "platform/chip/primitives.h"
#include "platform/chip/target.h"
#include "platform/chip/texture.h"

namespace chip {

class Chip;

struct ScreenRect {
  std::int32_t left, top, right, bottom;  // the last two not included
  bool empty() const { return left >= right || top >= bottom; }
  bool contains(std::int32_t x, std::int32_t y) const { return x >= left && x < right && y >= top && y < bottom; }
};
inline ScreenRect common(const ScreenRect& a, const ScreenRect& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

constexpr ScreenRect noBounds = {surfaceLimit, surfaceLimit, 0, 0};  // of nothing; grows with `around`
inline ScreenRect around(const ScreenRect& a, const ScreenRect& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

struct Clipping {
  ScreenRect scissor;                // around those of a pair of chips
  std::array<ScreenRect, 2> shares;  // theirs
  std::array<ScreenRect, 4> rects;
  std::uint16_t rule;   // a bit for each set of rectangles that a pixel can lie in
  bool everywhere;      // the rule has nothing more to say inside `scissor`
  std::int32_t offset;  // columns that memory lies further on
};

// What a buffer gets from the program.
struct BufferOutput {
  PixelFormat format;   // without bytes: nothing
  std::uint8_t output;  // of the program
  std::array<std::uint32_t, 4> written;
  bool whole;  // every bit of the pixel is
};

struct Fog {
  enum Source : std::uint8_t { none, vertex, constant } source = none;
  float amount = 0;  // where the vertex or the registers give one for all
  std::array<float, 3> colour{};
};

struct AlphaTest {
  bool on = false;
  std::uint8_t function = 7;
  float reference = 0, scale = 255;  // compared after rounding to whole steps
};

// One program input: what a temporary's component holds before the program starts.
struct ProgramInput {
  std::uint16_t row;
  std::uint8_t component;  // of the batch; or one of these
  static constexpr std::uint8_t zero = 254, one = 255;
};

struct Targets {
  static constexpr unsigned count = 6;
  std::array<Target, 4> colour;
  Target depth, resolved;
  const Target& at(unsigned i) const { return i < 4 ? colour[i] : i == 4 ? depth : resolved; }
  Target& at(unsigned i) { return const_cast<Target&>(std::as_const(*this).at(i)); }
  bool operator==(const Targets&) const = default;
};

using Constants = std::array<std::array<float, 4>, 256>;

struct DrawState {
  Clipping clip;
  Targets targets;
  std::array<BufferOutput, 4> outputs;
  std::shared_ptr<const FragmentProgram> program;
  std::shared_ptr<const Constants> constants;
  std::array<std::shared_ptr<const Texture>, 16> textures;  // by unit
  std::array<std::uint32_t, 8> sources;                     // routing words, as the registers hold them
  std::array<std::uint32_t, 16> routes;
  std::uint8_t routeCount;
  bool wideRoutes;

  Fog fog;
  AlphaTest alphaTest;
  bool alphaToMask;
  Blending blending;
  std::uint8_t logic;  // 16: off
  bool dither;

  DepthStencil depthStencil;
  bool depthFromProgram, exactDepth;
  bool counts;             // for occlusion queries
  std::uint8_t countedBy;  // of a pair's chips, a bit each, where both draw
  bool early;              // the tests can come before the program
  bool shades;             // the program's results reach something

  std::uint8_t samples;                                  // 1: off
  std::array<std::array<std::int32_t, 2>, 6> positions;  // in twelfths of a pixel
  std::uint32_t sampleMask;

  bool masks;    // cleared depth tiles count as such
  bool expands;  // and become real under whatever is drawn
  bool fourPipes;
  std::uint32_t maskPosition, maskPitch, clearWord;
};

// The state that the registers hold now; null when no chip could draw so, and then it was refused.
std::shared_ptr<const DrawState> readDrawState(Chip& chip);
// How the inputs of the state's program are taken from a batch.
std::vector<ProgramInput> readInputs(const DrawState& state, const Components& components);

}  // namespace chip
