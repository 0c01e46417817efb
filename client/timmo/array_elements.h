// Converts client array elements to recorded vertices, with separate code for each format.
#pragma once

#include "client/chip/arrays/elements.h"
#include "client/chip/arrays/format_emitters.h"
#include "client/timmo/record_vertex.h"

template <std::uint32_t format>
class TimmoElements {
 public:
  static constexpr bool doubles = format & 1, normals = format & 8, coordinates = format & 16;
  static constexpr std::uint32_t color = format >> 1 & 3;  // 0: none, 1: bytes, 2: three floats, 3: four floats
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

  // Calls take<type, count>(source) for each array of the format. Byte colours are one value.
  template <class Take>
  void eachArray(Take take) const {
    take.template operator()<std::conditional_t<doubles, double, float>, 3>(position_);
    if constexpr (normals) take.template operator()<float, 3>(normal_);
    if constexpr (color != 0) take.template operator()<float, colorWords>(color_);
    if constexpr (coordinates) take.template operator()<float, 2>(coordinates_);
  }
  std::ptrdiff_t longestStride() const {
    std::ptrdiff_t longest = 0;
    eachArray([&]<class, std::size_t>(const ElementSource& array) { longest = std::max(longest, array.stride); });
    return longest;
  }

  // Writes a vertex whose attributes all come from the arrays.
  std::uint32_t* write(std::uint32_t* out, const std::array<float, 3>& position, std::int64_t i,
                       std::uint32_t carried) const {
    out = appendFloats(out, position.data(), 3);
    if constexpr (normals)
      if (carried & TIMMO_NORMAL) out = copyWords(out, normal_[i], 3);
    if constexpr (color != 0) {
      if (carried & TIMMO_COLOR) {
        if constexpr (color == 1)
          out = appendFloats(out, colorCall<4>(color_[i]).values().data(), 4);
        else
          out = copyWords(out, color_[i], colorWords);
      }
    }
    if constexpr (coordinates)
      if (carried & TIMMO_COORDINATES) out = copyWords(out, coordinates_[i], 2);
    return out;
  }

  // Calls take(call) for each attribute that glArrayElement sets. False: `take` has rejected one.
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
  template <std::size_t count>
  static std::array<float, count> floats(const std::uint8_t* element) {
    std::array<float, count> values;
    std::memcpy(values.data(), element, sizeof values);
    return values;
  }

  ElementSource position_, normal_, color_, coordinates_;
};
