#include "client/vertex/bernstein.h"

namespace {

// Turns `count` Bernstein polynomials into the `count` + 1 polynomials of the next degree.
void raiseDegree(int count, float t, float* basis) {
  float carry = 0;
  for (int j = 0; j < count; ++j) {
    const float b = basis[j];
    basis[j] = carry + (1 - t) * b;
    carry = t * b;
  }
  basis[count] = carry;
}

}  // namespace

extern "C" {

void __glComputeBernstein(int n, float t, float* basis) {
  basis[0] = 1;
  for (int i = 1; i < n; ++i) raiseDegree(i, t, basis);
}

void __glComputeBernsteinDerivs(int n, float t, float* basis, float* derivatives) {
  if (n == 1) {
    basis[0] = 1;
    derivatives[0] = 0;
    return;
  }
  __glComputeBernstein(n - 1, t, basis);
  derivatives[0] = -basis[0];
  for (int j = 1; j < n - 1; ++j) derivatives[j] = basis[j - 1] - basis[j];
  derivatives[n - 1] = basis[n - 2];
  raiseDegree(n - 1, t, basis);
}

}  // extern "C"
