// Bernstein polynomials, with which evaluators weight control points.
#pragma once

constexpr int maxBernsteinOrder = 40;

extern "C" {
// Values at t of the n polynomials of degree n - 1.
void __glComputeBernstein(int n, float t, float* basis);
// Also computes the derivatives, divided by the degree: only their direction matters.
void __glComputeBernsteinDerivs(int n, float t, float* basis, float* derivatives);
}
