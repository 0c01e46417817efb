// The words of a recording's checksum stream. A recorded call is one word or more; a later frame's call is matched when
// it makes the same words.
#pragma once

#include <bit>

#include "client/core/forward.h"

enum TimmoWord : std::uint32_t {
  // A primitive word is GL's mode, with this bit when the chip's state for primitives differs from the last one's.
  TIMMO_NEW_STATE = 0x80000000,
  TIMMO_END = 2347,                 // glEnd
  TIMMO_CONTINUED = 0xEBEBEBEB,     // glEnd, but the next primitive belongs to the same draw
  TIMMO_MERGED_STATE = 0x0815DEAD,  // behind a primitive word: the current attributes do not matter to the primitive
  TIMMO_GROUP = 0xEAEAEAEA,  // a box ends: the address slot holds the BoxRecord, which has what stood in its place
  TIMMO_NEXT_BUFFER = 0x13131313,
  TIMMO_BREAK = 0x24242424,  // in a primitive word's place: a long primitive goes on in another draw
  TIMMO_STREAM_END = 0xDEADBEAF,
};

// Every other word has both of these bits, and none of the above has. So no call is ever taken for one of them,
// whatever a program draws: a walk through the stream needs no second test, and no cursor passes a stream's end.
constexpr std::uint32_t callMark = 0x00440000;
constexpr bool isCallWord(std::uint32_t word) { return (word & callMark) == callMark; }
constexpr bool isPrimitiveWord(std::uint32_t word) { return (word & ~std::uint32_t{TIMMO_NEW_STATE}) <= GL_POLYGON; }
static_assert(!isCallWord(TIMMO_END) && !isCallWord(TIMMO_CONTINUED) && !isCallWord(TIMMO_MERGED_STATE) &&
              !isCallWord(TIMMO_GROUP) && !isCallWord(TIMMO_NEXT_BUFFER) && !isCallWord(TIMMO_BREAK) &&
              !isCallWord(TIMMO_STREAM_END));

// What all checksums are made with. It mixes: a mere shift loses the signs of coordinates and the first vertices of
// long arrays, and an old picture would be drawn for a new one.
constexpr std::uint32_t foldWord(std::uint32_t hash, std::uint32_t word) {
  return (std::rotl(hash, 13) ^ word) * 0x9E3779B1;
}
constexpr std::uint32_t callWord(std::uint32_t hash) { return hash | callMark; }  // a finished fold, for the stream

// The word of an attribute, a vertex or a packet. The seed is the attribute's flag between glBegin and glEnd, else its
// packet's header. Floats count as their bits.
template <class... Values>
constexpr std::uint32_t callWordOf(std::uint32_t seed, Values... values) {
  ((seed = foldWord(seed, std::bit_cast<std::uint32_t>(values))), ...);
  return callWord(seed);
}

// By-reference mode: the place that a call points to, for the shadow stream. Calls with values have none.
template <class Type>
inline std::uint32_t placeWord(const Type* values) {
  const std::uint64_t place = reinterpret_cast<std::uintptr_t>(values);
  return callWordOf(1, static_cast<std::uint32_t>(place), static_cast<std::uint32_t>(place >> 32));
}
template <class... Values>
constexpr std::uint32_t placeWord(Values...) {
  return 0;
}

// What a vertex carries; its words lie in the order position, normal, colour, coordinates of the first texture unit.
// The flags are also the seeds of the calls that set the attributes.
enum TimmoAttribute : std::uint32_t {
  TIMMO_POSITION_4 = 0x01,
  TIMMO_COLOR_4 = 0x02,
  TIMMO_NORMAL = 0x04,
  TIMMO_COORDINATES_4 = 0x08,
  TIMMO_POSITION_2 = 0x10,
  TIMMO_POSITION_3 = 0x20,
  TIMMO_COLOR_3 = 0x40,
  TIMMO_COORDINATES_2 = 0x80,
  TIMMO_COORDINATES_3 = 0x100,
  TIMMO_POSITION = 0x31,
  TIMMO_COLOR = 0x42,
  TIMMO_COORDINATES = 0x188,
};

// The format word of a primitive, in its record and among its packets.
struct TimmoFormat {
  std::uint32_t word;

  std::uint32_t vertexDwords() const { return word & 15; }
  std::uint32_t attributes() const { return word >> 4 & 0x1FF; }
  std::uint32_t constantDwords() const { return word >> 13 & 15; }  // they lie before the first vertex
  bool constantColor() const { return word >> 18 & 1; }             // behind the normal
  bool constantNormal() const { return word >> 19 & 1; }
  std::uint32_t inputs() const { return word >> 20 & 15; }
  std::uint32_t repeated() const { return word >> 25 & 3; }  // vertices that the part before has too; packets alone
};
constexpr std::uint32_t timmoRepeatedMask = 3u << 25;
