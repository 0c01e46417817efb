// Weights of vertex blending.
#pragma once

// An array may have a weight more than glWeight takes while their sum is fixed. That one is not read.
inline int weightsRead(int size, int units, bool sumUnity) { return sumUnity && size >= units ? units - 1 : size; }

// A call or an array may give fewer weights than there are units: the others are 0. While GL_WEIGHT_SUM_UNITY is on,
// the first of those is what the given ones leave of 1.
inline void completeWeights(float (&weights)[4], int given, bool sumUnity) {
  float rest = 1;
  for (int i = 0; i < given; ++i) rest -= weights[i];
  for (int i = given; i < 4; ++i) weights[i] = sumUnity && i == given ? rest : 0;
}
