#include "platform/chip/blending.h"

namespace chip {

namespace {

Blending::Half readHalf(std::uint32_t word) {
  return {static_cast<std::uint8_t>(word >> 12 & 7), static_cast<std::uint8_t>(word >> 16 & 63),
          static_cast<std::uint8_t>(word >> 24 & 63)};
}

LANES_INLINE void limit(Lanes& value) {
  value = value > 0.0f ? value : Lanes{};
  value = value < 1.0f ? value : Lanes{} + 1.0f;
}

void scale(Lanes& value, unsigned factor, int c, const Row* source, const Row* destination, const Blending& blending) {
  switch (factor) {
    case 32:
      value = Lanes{};
      break;
    case 34:
      value *= source[c].lanes;
      break;
    case 35:
      value *= 1.0f - source[c].lanes;
      break;
    case 36:
      value *= destination[c].lanes;
      break;
    case 37:
      value *= 1.0f - destination[c].lanes;
      break;
    case 38:
      value *= source[3].lanes;
      break;
    case 39:
      value *= 1.0f - source[3].lanes;
      break;
    case 40:
      value *= destination[3].lanes;
      break;
    case 41:
      value *= 1.0f - destination[3].lanes;
      break;
    case 42:
      if (c < 3) {
        const Lanes room = 1.0f - destination[3].lanes;
        value *= source[3].lanes < room ? source[3].lanes : room;
      }
      break;
    case 43:
      value *= blending.constant[c];
      break;
    case 44:
      value *= 1.0f - blending.constant[c];
      break;
    case 45:
      value *= blending.constant[3];
      break;
    case 46:
      value *= 1.0f - blending.constant[3];
      break;
    default:  // 33: one
      break;
  }
}

}  // namespace

Blending readBlending(std::uint32_t colourWord, std::uint32_t alphaWord, std::array<float, 4> constant) {
  Blending blending;
  blending.on = colourWord & 1;
  blending.colour = readHalf(colourWord);
  blending.alpha = readHalf(alphaWord);
  blending.constant = constant;
  blending.alphaToOne = !blending.on && colourWord >> 1 & 1 && blending.alpha.equation == 1;
  return blending;
}

void blend(const Blending& blending, bool limited, Row (&source)[4], const Row (&destination)[4]) {
  if (limited)
    for (Row& row : source) limit(row.lanes);
  Row result[4];
  for (int c = 0; c < 4; ++c) {
    const Blending::Half& half = c == 3 ? blending.alpha : blending.colour;
    const Lanes &s = source[c].lanes, &d = destination[c].lanes;
    Lanes& to = result[c].lanes;
    if (half.equation == 4) {
      to = s < d ? s : d;
    } else if (half.equation == 5) {
      to = s > d ? s : d;
    } else {
      Lanes own = s, old = d;
      scale(own, half.source, c, source, destination, blending);
      scale(old, half.destination, c, source, destination, blending);
      to = half.equation == 2 ? own - old : half.equation == 6 ? old - own : own + old;
    }
    if (limited) limit(to);
  }
  for (int c = 0; c < 4; ++c) source[c] = result[c];
}

}  // namespace chip
