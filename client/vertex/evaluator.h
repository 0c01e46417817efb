// Evaluators: maps from one or two parameters to vertex attributes.
#pragma once

#include "client/core/forward.h"

constexpr int evalMapCount = 9;  // by map target less the first one
constexpr int evalBasisSize = 40;

struct EvalMap1Desc {
  std::int32_t k, order;  // components, control points
  float u1, u2;
};

struct EvalMap2Desc {
  std::int32_t k, uOrder, vOrder;
  float u1, u2, v1, v2;
};

struct EvaluatorState {
  EvalMap1Desc map1[evalMapCount];
  EvalMap2Desc map2[evalMapCount];
  float* map1Points[evalMapCount];
  float* map2Points[evalMapCount];  // u-major
  float lastU, lastV;
  float uBasis[evalBasisSize], vBasis[evalBasisSize];
  float uDeriv[evalBasisSize], vDeriv[evalBasisSize];
  std::int32_t uBasisOrder, vBasisOrder;
  std::int32_t uBasisKind, vBasisKind;  // 2 basis only, 1 with derivatives
};

// The grids.
struct EvalAttribs {
  struct {
    float u1 = 0, u2 = 1;
    std::int32_t n = 1;
  } grid1;
  struct {
    float u1 = 0, u2 = 1;
    std::int32_t nu = 1;
    float v1 = 0, v2 = 1;
    std::int32_t nv = 1;
  } grid2;
};

extern "C" {
void __glInitEvaluatorState(ContextRecord* ctx);
void __glFreeEvaluatorState(ContextRecord* ctx);
void __glDoEvalCoord1(ContextRecord* ctx, float u);
void __glDoEvalCoord2(ContextRecord* ctx, float u, float v);
void __glRect(ContextRecord* ctx, float x1, float y1, float x2, float y2);
}
