// The elements of client arrays as recorded vertices, each format with code of its own.
#pragma once

#include "client/chip/arrays/elements.h"
#include "client/chip/arrays/format_emitters.h"
#include "client/timmo/record_vertex.h"

template <std::uint32_t format>
class TimmoElements {
 public:
  static constexpr bool doubles = format & 1, normals = format & 8, coordinates = format & 16;
  static constexpr std::uint32_t color = format >> 1 & 3;  // 1 bytes, 2 three floats, 3 four
  static constexpr std::uint32_t colorWords = color == 1 ? 1 : color + 1;
  static constexpr std::uint32_t colorFlag =
      std::array<std::uint32_t, 4>{0, TIMMO_COLOR_4, TIMMO_COLOR_3, TIMMO_COLOR_4}[color];
  static constexpr std::uint32_t attributes = std::uint32_t{TIMMO_POSITION_3} | normals * std::uint32_t{TIMMO_NORMAL} |
                                              colorFlag | coordinates * std::uint32_t{TIMMO_COORDINATES_2};

  const std::uint8_t* place(std::int64_t i) const { return position_[i]; }

  explicit TimmoElements(const ContextRecord* ctx)
      : position_(ctx->vertex.arrays.arrays[ARRAY_VERTEX]),
        normal_(ctx->vertex.arrays.arrays[ARRAY_NORMAL]),
        color_(ctx->vertex.arrays.arrays[ARRAY_COLOR]),
        coordinates_(ctx->vertex.arrays.arrays[ARRAY_TEX_COORD]) {}

  std::array<float, 3> position(std::int64_t i) const {
    std::array<float, 3> result;
    if constexpr (doubles) {
      double values[3];
      std::memcpy(values, position_[i], sizeof values);
      for (std::size_t k = 0; k < 3; k++) result[k] = static_cast<float>(values[k]);
    } else {
      std::memcpy(result.data(), position_[i], sizeof result);
    }
    return result;
  }

  std::uint32_t fold(std::uint32_t hash, const std::array<float, 3>& position, std::int64_t i) const {
    for (const float value : position) hash = foldWord(hash, std::bit_cast<std::uint32_t>(value));
    if constexpr (normals) hash = foldBytes<3>(hash, normal_[i]);
    if constexpr (color != 0) hash = foldBytes<colorWords>(hash, color_[i]);
    if constexpr (coordinates) hash = foldBytes<2>(hash, coordinates_[i]);
    return hash;
  }

  // The same for draws, whose vertices are many: in long words, and with few steps that wait for each other.
  std::uint64_t mix(std::uint64_t hash, std::int64_t i) const {
    if constexpr (doubles)
      hash = mixBytes<3>(hash, reinterpret_cast<const std::uint8_t*>(position(i).data()));
    else
      hash = mixBytes<3>(hash, position_[i]);
    if constexpr (normals) hash = mixBytes<3>(hash, normal_[i]);
    if constexpr (color != 0) hash = mixBytes<colorWords>(hash, color_[i]);
    if constexpr (coordinates) hash = mixBytes<2>(hash, coordinates_[i]);
    return hash;
  }

  // A vertex of a draw, which carries what the arrays have and nothing else.
  std::uint32_t* write(std::uint32_t* out, const std::array<float, 3>& position, std::int64_t i,
                       std::uint32_t carried) const {
    out = appendFloats(out, position.data(), 3);
    if constexpr (normals)
      if (carried & TIMMO_NORMAL) out = copyWords(out, normal_[i], 3);
    if constexpr (color != 0) {
      if (carried & TIMMO_COLOR) {
        if constexpr (color == 1)
          out = appendFloats(out, colorCall<4>(color_[i]).values, 4);
        else
          out = copyWords(out, color_[i], colorWords);
      }
    }
    if constexpr (coordinates)
      if (carried & TIMMO_COORDINATES) out = copyWords(out, coordinates_[i], 2);
    return out;
  }

  // glArrayElement is all these calls, and then a vertex. False: one of them was not taken.
  template <class Take>
  bool eachAttribute(std::int64_t i, Take take) const {
    if constexpr (normals)
      if (!take(normalCall<3>(floats<3>(normal_[i])))) return false;
    if constexpr (color == 1)
      if (!take(colorCall<4>(color_[i]))) return false;
    if constexpr (color > 1)
      if (!take(colorCall<color + 1>(floats<color + 1>(color_[i])))) return false;
    if constexpr (coordinates)
      if (!take(coordinatesCall<2>(floats<2>(coordinates_[i])))) return false;
    return true;
  }

 private:
  template <int count>
  static std::uint32_t foldBytes(std::uint32_t hash, const std::uint8_t* element) {
    std::uint32_t words[count];
    std::memcpy(words, element, sizeof words);
    for (const std::uint32_t word : words) hash = foldWord(hash, word);
    return hash;
  }
  // Of one to four words. Those in the middle count twice.
  template <int count>
  static std::uint64_t mixBytes(std::uint64_t hash, const std::uint8_t* element) {
    constexpr std::uint64_t first = 0x9E3779B97F4A7C15, second = 0xC2B2AE3D27D4EB4F;
    std::uint64_t start = 0, end = 0;
    std::memcpy(&start, element, count == 1 ? 4 : 8);
    if constexpr (count > 2) std::memcpy(&end, element + 4 * (count - 2), 8);
    return (std::rotl(hash, 29) ^ start) * first + end * second;
  }
  template <std::size_t count>
  static std::array<float, count> floats(const std::uint8_t* element) {
    std::array<float, count> values;
    std::memcpy(values.data(), element, sizeof values);
    return values;
  }

  ElementSource position_, normal_, color_, coordinates_;
};
