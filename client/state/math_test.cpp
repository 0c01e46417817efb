#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "client/context/state/misc.h"
#include "client/context/vertex/matrix.h"

namespace {

// Largest deviation of the product of a matrix and its inverse from the identity.
float identityError(const Matrix& matrix, const Matrix& inverseTranspose) {
  float worst = 0;
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      double sum = 0;
      for (int k = 0; k < 4; ++k) sum += double{matrix.m[4 * i + k]} * inverseTranspose.m[4 * j + k];
      worst = std::max(worst, float(std::fabs(sum - (i == j))));
    }
  }
  return worst;
}

TEST(Matrices, InverseTransposeOfEveryType) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> value(-2, 2);
  for (int round = 0; round < 200; ++round) {
    Matrix matrix{}, inverse{}, reference{};
    for (float& element : matrix.m) element = value(random);
    matrix.type = round % 2 ? MATRIX_GENERAL : MATRIX_W;
    if (matrix.type == MATRIX_W) matrix.m[3] = matrix.m[7] = matrix.m[11] = 0, matrix.m[15] = 1;
    __glInvertTransposeMatrixGaussJordan(&reference, &matrix);
    __glInvertTransposeMatrix(&inverse, &matrix);
    ASSERT_TRUE(matrix.invertible);
    const float tolerance = 1e-3f + 10 * identityError(matrix, reference);
    EXPECT_LT(identityError(matrix, inverse), tolerance) << round;
  }
  Matrix flat{}, out{};
  __glMakeIdentity(&flat);
  flat.m[5] = 0;
  flat.type = MATRIX_W;
  __glInvertTransposeMatrix(&out, &flat);
  EXPECT_FALSE(flat.invertible);
}

TEST(Vectors, NormalizeAndConvert) {
  float out[3];
  for (const auto& in : {std::array<float, 3>{3, 4, 0}, {1e-10f, 2e-10f, 0}, {0, 0, 1}, {1e15f, 1, 1}}) {
    __glNormalize(out, in.data());
    EXPECT_NEAR(std::hypot(out[0], out[1], out[2]), 1, 1e-5);
  }
  const float zero[3] = {};
  __glNormalize(out, zero);
  EXPECT_EQ(out[0], 0);
  EXPECT_EQ(__glFloatToInt(-2.7f), -2);
  EXPECT_EQ(__glFloatToInt(3e9f), INT32_MIN);
  EXPECT_EQ(__glFloatToInt(NAN), INT32_MIN);
  EXPECT_EQ(__glFloorLog2(2047), 10);
}

}  // namespace
