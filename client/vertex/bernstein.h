// The polynomials behind the evaluators' curves and surfaces.
#pragma once

constexpr int maxBernsteinOrder = 40;

extern "C" {
// All n of degree n - 1 at t.
void __glComputeBernstein(int n, float t, float* basis);
// With their derivatives over the degree: enough for a direction.
void __glComputeBernsteinDerivs(int n, float t, float* basis, float* derivatives);
}
