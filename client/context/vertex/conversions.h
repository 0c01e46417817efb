// What a number means that a program passes for a vertex attribute: all become singles.
#pragma once

#include <concepts>

#include "client/context/vertex/normalized.h"

// What colours and normals mean by an integer; floats are taken as they are.
struct AsFraction {
  template <class T>
  static float of(T value) {
    if constexpr (std::floating_point<T>)
      return static_cast<float>(value);
    else
      return normalized(value);
  }
};
struct AsNumber {
  template <class T>
  static float of(T value) {
    return static_cast<float>(value);
  }
};
// Symbols of vertex shaders that are normalised, also where the program gives them as floats.
struct AsClampedFraction {
  template <class T>
  static float of(T value) {
    if constexpr (std::floating_point<T>)
      return static_cast<float>(value < -1 ? T(-1) : value > 1 ? T(1) : value);
    else
      return normalized(value);
  }
};
