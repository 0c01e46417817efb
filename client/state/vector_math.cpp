// Small helpers on vectors and numbers.
#include <bit>
#include <limits>

#include "client/context/state/misc.h"

extern "C" {

void __glNormalize(float out[3], const float in[3]) {
  const double length2 = double{in[0]} * in[0] + double{in[1]} * in[1] + double{in[2]} * in[2];
  if (length2 <= 0) {
    out[0] = out[1] = out[2] = 0;
    return;
  }
  if (length2 == 1) {
    out[0] = in[0], out[1] = in[1], out[2] = in[2];
    return;
  }
  // 1 / sqrt: a first guess from the float's bits, then two Newton steps.
  const float l = float(length2);
  const float g = std::bit_cast<float>(0x5F375A00u - (std::bit_cast<std::uint32_t>(l) >> 1));
  const double e = double{l} * g * g;
  const double h = 3 - e;
  const double factor = g / 16.0 * h * (12 - e * h * h);
  for (int i = 0; i < 3; ++i) out[i] = float(in[i] * factor);
}

void __glScaleVector(float out[3], float scale, const float in[3]) {
  for (int i = 0; i < 3; ++i) out[i] = scale * in[i];
}

std::int32_t __glFloatToInt(float value) {
  // Both ends are exact floats; a NaN fails the comparison.
  return value >= -2147483648.0f && value < 2147483648.0f ? std::int32_t(value)
                                                          : std::numeric_limits<std::int32_t>::min();
}

int __glFloorLog2(std::uint32_t n) { return n ? std::bit_width(n) - 1 : 0; }

}  // extern "C"
