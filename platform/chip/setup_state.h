// The setup unit's registers, decoded once for each draw.
#pragma once

#include <array>
#include <cstdint>

#include "platform/chip/chip.h"
#include "platform/chip/vertex_stage.h"

namespace chip {

enum Face : unsigned { front, back };

// The attributes that vertices have, from the output format registers.
struct VertexFormat {
  std::uint32_t outputs = 1;  // REG_VERTEX_OUTPUT_0
  std::uint32_t sets = 0;     // REG_VERTEX_OUTPUT_1
  bool hasColour(unsigned i) const { return outputs >> (1 + i) & 1; }
  bool hasPointSize() const { return outputs >> 16 & 1; }
  unsigned setSize(unsigned u) const { return sets >> (3 * u) & 7; }
  // Indices into Vertex::values, which begins with the colours.
  unsigned colourPlace(unsigned i) const { return 4 * __builtin_popcount(outputs >> 1 & ((1u << i) - 1)); }
  unsigned texturePlace() const { return colourPlace(4); }
  unsigned values() const {
    unsigned sum = texturePlace();
    for (unsigned u = 0; u < 8; ++u) sum += setSize(u);
    return sum;
  }
};

struct SetupState {
  std::uint32_t grid;
  Components components;

  // The source of each component of a primitive.
  struct Source {
    enum Kind : std::uint8_t { smooth, flat, generatedS, generatedT, generatedR } kind = smooth;
    std::array<std::uint8_t, 2> place{};  // index into Vertex::values, by face
  };
  std::array<Source, maxValues + 1> sources{};
  bool linear;  // no perspective correction
  bool hasFogFactor;
  float fogScale, fogBias;

  std::array<bool, 2> culled, offsets;
  bool positiveIsFront;
  enum Mode : std::uint8_t { points, lines, fill };
  std::array<Mode, 2> modes;
  std::array<float, 2> offsetFactor, offsetUnits;  // units already in steps of the depth buffer
  float depthScale, depthBias;

  bool sizeFromVertex;
  std::int32_t halfWidth, halfHeight, smallestHalf, largestHalf;
  std::array<float, 2> pointS, pointT;  // left and right, top and bottom

  bool dividesByW;
  std::array<float, 2> viewport;  // viewport scale of x and y; 1: positions are in pixels
  std::int32_t lineHalfWidth;
  bool perpendicularEnds;  // ends are perpendicular to the line, not along an axis
  std::array<float, 2> lineS;
  float lineT, lineStep;
  bool stippleContinues;

  bool generates(unsigned set) const { return generated[set] != 0; }
  std::array<std::uint8_t, 8> generated;
};

SetupState readSetup(const Chip& chip, const VertexFormat& format);

}  // namespace chip
