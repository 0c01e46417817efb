// All calls that set an attribute or give a vertex, and what recording and replay make of their arguments. The floats
// are those of the chip's own immediate mode, so that a primitive looks the same on either road.
//
// A list's ENTRY gets the call's name, what makes a TimmoCall or a position of it, its size, parameters and arguments:
//   make<size>(elementsOf arguments)
#pragma once

#include <array>
#include <cstring>

#include "client/chip/immediate/entries.h"
#include "client/context/timmo/routines.h"

// The word of a call's one to four values. There are as many calls as vertices: the products do not wait for each
// other, and each difference reaches the upper half of their sum.
[[gnu::always_inline]] inline std::uint32_t wordOfValues(std::uint32_t seed, const std::uint32_t* words,
                                                         std::uint32_t count) {
  constexpr std::uint64_t factors[] = {0x9E3779B97F4A7C15, 0xC2B2AE3D27D4EB4F};
  const auto pair = [=](std::uint32_t first) -> std::uint64_t {
    if (first >= count) return 0;
    return words[first] | (first + 1 < count ? std::uint64_t{words[first + 1]} << 32 : 0);
  };
  return callWord(static_cast<std::uint32_t>((pair(0) * factors[0] + pair(2) * factors[1]) >> 32) + seed);
}

struct TimmoCall {
  std::uint32_t flag;    // TimmoAttribute; the seed between glBegin and glEnd
  std::uint32_t header;  // of the packet outside; the seed there
  std::uint32_t count;
  std::uint32_t words[4];  // of the packet
  float values[4];         // then current

  [[gnu::always_inline]] std::uint32_t word(bool inside) const {
    return wordOfValues(inside ? flag : header, words, count);
  }
  [[gnu::always_inline]] void makeCurrent(CurrentAttributes& current) const {
    if (flag & TIMMO_NORMAL) {
      for (int i = 0; i < 3; i++) current.streamNormal[0][i] = values[i];
      current.lastNormalPacket = nullptr;
    } else if (flag & TIMMO_COLOR) {
      for (int i = 0; i < 4; i++) current.color[i] = values[i];
      current.lastColorPacket = nullptr;
    } else {
      for (int i = 0; i < 4; i++) current.texCoord[0][i] = values[i];
      current.lastTexCoordPacket[0] = nullptr;
    }
  }
  // The packet has the values as they are. One by one: a copy of them all would go through memory in words of another
  // size, for which processors wait as long as for all the rest of a call.
  void sendValues() {
    for (int i = 0; i < 4; i++) words[i] = std::bit_cast<std::uint32_t>(values[i]);
  }
};

template <class First, class... Others>
constexpr std::array<First, 1 + sizeof...(Others)> elementsOf(First first, Others... others) {
  return {first, others...};
}
template <class Type>
constexpr const Type* elementsOf(const Type* values) {
  return values;
}

template <int size, class Values>
inline TimmoCall colorCall(const Values& c) {
  using Type = std::remove_cvref_t<decltype(c[0])>;
  TimmoCall call{size == 3 ? TIMMO_COLOR_3 : TIMMO_COLOR_4, registerHeader(immediate::REG_COLOR, size), size, {}, {}};
  for (int i = 0; i < size; i++) call.values[i] = immediate::normalised(c[i]);
  if constexpr (size == 3) call.values[3] = 1;
  call.sendValues();
  if constexpr (std::is_same_v<Type, GLubyte>) {
    call.flag = TIMMO_COLOR_4;
    call.header = registerHeader(immediate::REG_COLOR_BYTES);
    call.count = 1;
    const std::uint32_t alpha = size == 4 ? c[size - 1] : 255;
    call.words[0] = static_cast<std::uint32_t>(c[0] | c[1] << 8 | c[2] << 16) | alpha << 24;
  }
  return call;
}

template <int size, class Values>
inline TimmoCall normalCall(const Values& n) {
  TimmoCall call{TIMMO_NORMAL, registerHeader(immediate::REG_NORMAL, 3), 3, {}, {}};
  for (int i = 0; i < size; i++) call.values[i] = immediate::normalised(n[i]);
  call.sendValues();
  return call;
}

template <int size, class Values>
inline TimmoCall coordinatesCall(const Values& c) {
  constexpr int sent = size < 2 ? 2 : size;
  constexpr std::uint32_t flag = sent == 2   ? TIMMO_COORDINATES_2
                                 : sent == 3 ? TIMMO_COORDINATES_3
                                             : TIMMO_COORDINATES_4;
  TimmoCall call{flag, registerHeader(immediate::REG_TEX_COORD, sent), sent, {}, {0, 0, 0, 1}};
  for (int i = 0; i < size; i++) call.values[i] = static_cast<float>(c[i]);
  call.sendValues();
  return call;
}

constexpr std::uint32_t positionFlag(int size) {
  return size == 2 ? TIMMO_POSITION_2 : size == 3 ? TIMMO_POSITION_3 : TIMMO_POSITION_4;
}
template <int size, class Values>
inline std::array<float, size> vertexCall(const Values& v) {
  std::array<float, size> position;
  for (int i = 0; i < size; i++) position[static_cast<std::size_t>(i)] = static_cast<float>(v[i]);
  return position;
}
template <std::size_t size>
inline std::uint32_t vertexWord(const std::array<float, size>& position) {
  std::uint32_t words[size];
  for (std::size_t i = 0; i < size; i++) words[i] = std::bit_cast<std::uint32_t>(position[i]);
  return wordOfValues(positionFlag(size), words, size);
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
