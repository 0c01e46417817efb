// All attribute and vertex calls, and the conversion of their arguments for recording and replay. Floats are the same
// as in the chip's immediate mode, so that a primitive looks the same on both paths.
//
// ENTRY receives the name of the call, the routine that converts it to a TimmoCall or a position, its size, parameters
// and arguments:
//   make<size>(elementsOf arguments)
#pragma once

#include <array>
#include <cstring>

#include "client/chip/immediate/entries.h"
#include "client/context/timmo/routines.h"

template <class First, class... Others>
constexpr std::array<First, 1 + sizeof...(Others)> elementsOf(First first, Others... others) {
  return {first, others...};
}
template <class Type>
constexpr const Type* elementsOf(const Type* values) {
  return values;
}

// One to four dwords, two per member.
struct TimmoPairs {
  std::uint64_t first, second;
};

// Floats in memory are read two at a time, which is faster than one by one. `floats`: the same values, converted.
template <int size, class Values>
[[gnu::always_inline]] inline TimmoPairs pairsOf(const Values& v, const float* floats) {
  using Pair [[gnu::vector_size(8)]] = float;
  TimmoPairs pairs{0, 0};
  if constexpr (std::is_same_v<Values, const GLfloat*>) {
    std::memcpy(&pairs.first, v, size == 1 ? 4 : 8);
    if constexpr (size > 2) std::memcpy(&pairs.second, v + 2, 4 * (size - 2));
  } else {
    pairs.first = size == 1 ? std::bit_cast<std::uint32_t>(floats[0])
                            : std::bit_cast<std::uint64_t>(Pair{floats[0], floats[size > 1]});
    if constexpr (size == 3) pairs.second = std::bit_cast<std::uint32_t>(floats[2]);
    if constexpr (size == 4) pairs.second = std::bit_cast<std::uint64_t>(Pair{floats[2], floats[3]});
  }
  return pairs;
}

// Checksum of a call. Speed matters, because there is at least one call per vertex: the products are independent, and
// every difference affects the upper half of their sum.
[[gnu::always_inline]] inline std::uint32_t checksumOfValues(std::uint32_t seed, TimmoPairs values) {
  constexpr std::uint64_t first = 0x9E3779B97F4A7C15, second = 0xC2B2AE3D27D4EB4F;
  return callChecksum(static_cast<std::uint32_t>((values.first * first + values.second * second) >> 32) + seed);
}

struct TimmoCall {
  std::uint32_t flag;    // TimmoAttribute; the checksum's seed between glBegin and glEnd
  std::uint32_t header;  // packet header outside of glBegin and glEnd; the seed there
  std::uint32_t count;
  TimmoPairs words;   // payload of the packet
  TimmoPairs floats;  // new current value, with the fourth component

  [[gnu::always_inline]] std::uint32_t word(bool inside) const {
    return checksumOfValues(inside ? flag : header, words);
  }
  std::array<float, 4> values() const { return std::bit_cast<std::array<float, 4>>(floats); }

  // Only between glBegin and glEnd: no packet in the command buffer has a newer value there.
  [[gnu::always_inline]] void setValues(CurrentAttributes& current) const {
    float* const place = flag & TIMMO_NORMAL  ? current.streamNormal[0]
                         : flag & TIMMO_COLOR ? current.color
                                              : current.texCoord[0];
    std::memcpy(place, &floats.first, 8);
    std::memcpy(place + 2, &floats.second, flag & TIMMO_NORMAL ? 4 : 8);
  }
  void makeCurrent(CurrentAttributes& current) const {
    setValues(current);
    (flag & TIMMO_NORMAL  ? current.lastNormalPacket
     : flag & TIMMO_COLOR ? current.lastColorPacket
                          : current.lastTexCoordPacket[0]) = nullptr;
  }
};
constexpr std::uint64_t fourthIsOne = 0x3F80000000000000;

template <int size, class Values>
inline TimmoCall colorCall(const Values& c) {
  using Type = std::remove_cvref_t<decltype(c[0])>;
  float values[size];
#pragma GCC unroll 4
  for (int i = 0; i < size; i++) values[i] = immediate::normalised(c[i]);
  TimmoPairs words = pairsOf<size>(c, values), floats = words;
  if constexpr (size == 3) floats.second |= fourthIsOne;
  if constexpr (!std::is_same_v<Type, GLubyte>)
    return {size == 3 ? TIMMO_COLOR_3 : TIMMO_COLOR_4, registerHeader(immediate::REG_COLOR, size), size, words, floats};
  const std::uint32_t alpha = size == 4 ? static_cast<std::uint32_t>(c[size - 1]) : 255;
  words = {static_cast<std::uint32_t>(c[0]) | static_cast<std::uint32_t>(c[1]) << 8 |
               static_cast<std::uint32_t>(c[2]) << 16 | alpha << 24,
           0};
  return {TIMMO_COLOR_4, registerHeader(immediate::REG_COLOR_BYTES), 1, words, floats};
}

template <int size, class Values>
inline TimmoCall normalCall(const Values& n) {
  float values[size];
  for (int i = 0; i < size; i++) values[i] = immediate::normalised(n[i]);
  const TimmoPairs words = pairsOf<size>(n, values);
  return {TIMMO_NORMAL, registerHeader(immediate::REG_NORMAL, 3), 3, words, words};
}

template <int size, class Values>
inline std::array<float, size> vertexCall(const Values& v) {
  std::array<float, size> position;
  for (int i = 0; i < size; i++) position[static_cast<std::size_t>(i)] = static_cast<float>(v[i]);
  return position;
}

template <int size, class Values>
inline TimmoCall coordinatesCall(const Values& c) {
  constexpr int sent = size < 2 ? 2 : size;
  constexpr std::uint32_t flag = sent == 2   ? TIMMO_COORDINATES_2
                                 : sent == 3 ? TIMMO_COORDINATES_3
                                             : TIMMO_COORDINATES_4;
  const TimmoPairs words = pairsOf<size>(c, vertexCall<size>(c).data());
  return {flag,
          registerHeader(immediate::REG_TEX_COORD, sent),
          sent,
          words,
          {words.first, words.second | (size < 4 ? fourthIsOne : 0)}};
}

constexpr std::uint32_t positionFlag(int size) {
  return size == 2 ? TIMMO_POSITION_2 : size == 3 ? TIMMO_POSITION_3 : TIMMO_POSITION_4;
}
template <int size, class Values>
[[gnu::always_inline]] inline std::uint32_t vertexChecksum(const Values& v) {
  return checksumOfValues(positionFlag(size), pairsOf<size>(v, vertexCall<size>(v).data()));
}

#define TIMMO_CALL_1(ENTRY, call, make, suffix, type) \
  ENTRY(call##1##suffix, make, 1, (type a), (a))      \
  ENTRY(call##1##suffix##v, make, 1, (const type* v), (v))
#define TIMMO_CALL_2(ENTRY, call, make, suffix, type)       \
  ENTRY(call##2##suffix, make, 2, (type a, type b), (a, b)) \
  ENTRY(call##2##suffix##v, make, 2, (const type* v), (v))
#define TIMMO_CALL_3(ENTRY, call, make, suffix, type)                  \
  ENTRY(call##3##suffix, make, 3, (type a, type b, type c), (a, b, c)) \
  ENTRY(call##3##suffix##v, make, 3, (const type* v), (v))
#define TIMMO_CALL_4(ENTRY, call, make, suffix, type)                             \
  ENTRY(call##4##suffix, make, 4, (type a, type b, type c, type d), (a, b, c, d)) \
  ENTRY(call##4##suffix##v, make, 4, (const type* v), (v))

#define TIMMO_PLAIN_TYPES(CALL, ENTRY, call, make) \
  CALL(ENTRY, call, make, d, GLdouble)             \
  CALL(ENTRY, call, make, f, GLfloat)              \
  CALL(ENTRY, call, make, i, GLint)                \
  CALL(ENTRY, call, make, s, GLshort)
#define TIMMO_COLOR_TYPES(CALL, ENTRY, call, make) \
  TIMMO_PLAIN_TYPES(CALL, ENTRY, call, make)       \
  CALL(ENTRY, call, make, b, GLbyte)               \
  CALL(ENTRY, call, make, ub, GLubyte)             \
  CALL(ENTRY, call, make, ui, GLuint)              \
  CALL(ENTRY, call, make, us, GLushort)

#define TIMMO_ATTRIBUTE_CALLS(ENTRY)                                \
  TIMMO_COLOR_TYPES(TIMMO_CALL_3, ENTRY, Color, colorCall)          \
  TIMMO_COLOR_TYPES(TIMMO_CALL_4, ENTRY, Color, colorCall)          \
  TIMMO_PLAIN_TYPES(TIMMO_CALL_3, ENTRY, Normal, normalCall)        \
  TIMMO_CALL_3(ENTRY, Normal, normalCall, b, GLbyte)                \
  TIMMO_PLAIN_TYPES(TIMMO_CALL_1, ENTRY, TexCoord, coordinatesCall) \
  TIMMO_PLAIN_TYPES(TIMMO_CALL_2, ENTRY, TexCoord, coordinatesCall) \
  TIMMO_PLAIN_TYPES(TIMMO_CALL_3, ENTRY, TexCoord, coordinatesCall) \
  TIMMO_PLAIN_TYPES(TIMMO_CALL_4, ENTRY, TexCoord, coordinatesCall)

#define TIMMO_VERTEX_CALLS(ENTRY)                            \
  TIMMO_PLAIN_TYPES(TIMMO_CALL_2, ENTRY, Vertex, vertexCall) \
  TIMMO_PLAIN_TYPES(TIMMO_CALL_3, ENTRY, Vertex, vertexCall) \
  TIMMO_PLAIN_TYPES(TIMMO_CALL_4, ENTRY, Vertex, vertexCall)
