// Transforms points by matrices. Each matrix type has its own routines, which skip the elements that must be 0 or 1.
#include "client/context/context.h"

namespace {

enum class Family { general, affine, affine2D, scaled };

// `size` components are given, the others are 0, 0, 1. If w is exactly 1, the products with w are skipped.
template <Family family, int size>
void transform(float r[4], const float* v, const Matrix* matrix) {
  const float* m = matrix->m;
  const float x = v[0], y = v[1];
  const float z = size > 2 ? v[2] : 0, w = size > 3 ? v[3] : 1;
  const bool one = size < 4 || w == 1;
  const auto last = [&](int i) { return one ? m[12 + i] : m[12 + i] * w; };
  const auto row = [&](int i) {
    const float xy = m[i] * x + m[4 + i] * y;
    return size > 2 ? xy + m[8 + i] * z + last(i) : xy + last(i);
  };
  float result[4];  // the point may be transformed in place
  if constexpr (family == Family::general || family == Family::affine) {
    result[0] = row(0), result[1] = row(1), result[2] = row(2);
  } else {
    result[0] = family == Family::affine2D ? m[0] * x + m[4] * y + last(0) : m[0] * x + last(0);
    result[1] = family == Family::affine2D ? m[1] * x + m[5] * y + last(1) : m[5] * y + last(1);
    result[2] = size > 2 ? m[10] * z + last(2) : m[14];
  }
  result[3] = family == Family::general ? row(3) : w;
  for (int i = 0; i < 4; ++i) r[i] = result[i];
}

}  // namespace

extern "C" {

#define POINT_TRANSFORMS(suffix, family)                                                                          \
  void __glXForm2##suffix(float r[4], const float* v, const Matrix* m) { transform<Family::family, 2>(r, v, m); } \
  void __glXForm3##suffix(float r[4], const float* v, const Matrix* m) { transform<Family::family, 3>(r, v, m); } \
  void __glXForm4##suffix(float r[4], const float* v, const Matrix* m) { transform<Family::family, 4>(r, v, m); }
POINT_TRANSFORMS(, general)
POINT_TRANSFORMS(_W, affine)
POINT_TRANSFORMS(_2DW, affine2D)
POINT_TRANSFORMS(_2DNRW, scaled)
#undef POINT_TRANSFORMS

// Transforms by the transpose.
void __glXForm4_PreMultiply(float r[4], const float* v, const Matrix* matrix) {
  const float* m = matrix->m;
  const float x = v[0], y = v[1], z = v[2], w = v[3];
  for (int i = 0; i < 4; ++i) r[i] = x * m[4 * i] + y * m[4 * i + 1] + z * m[4 * i + 2] + w * m[4 * i + 3];
}

void __glGenericPickMatrixProcs(ContextRecord*, Matrix* matrix) {
  static constexpr TransformProc procs[][3] = {
      {__glXForm2, __glXForm3, __glXForm4},
      {__glXForm2_W, __glXForm3_W, __glXForm4_W},
      {__glXForm2_2DW, __glXForm3_2DW, __glXForm4_2DW},
      {__glXForm2_2DNRW, __glXForm3_2DNRW, __glXForm4_2DNRW},
  };
  if (matrix->type < 0 || matrix->type > MATRIX_IDENTITY) return;
  const auto& row = procs[matrix->type > MATRIX_2DNRW ? MATRIX_2DNRW : matrix->type];
  matrix->xf2 = row[0], matrix->xf3 = row[1], matrix->xf4 = row[2];
}

// An inverse transpose has its translation in the last row, so only directions (xf3) can use the faster routines.
void __glGenericPickInvTransposeProcs(ContextRecord*, Matrix* matrix) {
  static constexpr TransformProc procs[] = {__glXForm4, __glXForm3_W, __glXForm3_2DW, __glXForm3_2DNRW,
                                            __glXForm3_2DNRW};
  if (matrix->type >= 0 && matrix->type <= MATRIX_IDENTITY) matrix->xf3 = procs[matrix->type];
  matrix->xf4 = __glXForm4;
}

}  // extern "C"
