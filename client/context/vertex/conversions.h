// How the numbers that a program passes for vertex attributes are converted to floats.
#pragma once

#include <concepts>

#include "client/context/vertex/normalized.h"

// Integers of colours and normals stand for fractions. Floats are taken as they are.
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
