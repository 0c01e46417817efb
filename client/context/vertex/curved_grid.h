// How a curved triangle is cut up: where in the patch its vertices lie, and which of them make triangles.
#pragma once

#include "client/core/forward.h"

constexpr int curvedLevels = 8;

struct HosControl {
  std::int32_t level;
  std::int32_t segments;         // of each edge
  std::int32_t posModeIndex;     // 1: cubic
  std::int32_t normalModeIndex;  // 2: quadratic
  std::int32_t vertexCount, triangleCount, indexCount;
  std::int32_t gridIndex;
  std::uint32_t* indexLists[curvedLevels];
  std::uint32_t* currentIndexList;
  float* sampleGrids[4 * curvedLevels];
  float* currentGrid;  // what a vertex program needs to know of each sample; null: there is none yet

  // Groups of four floats for each sample.
  int stride() const { return posModeIndex ? 3 : normalModeIndex ? 2 : 1; }
};

extern "C" {
void __glZOXTCLHosControlInit(ContextRecord* ctx);
void __glZOXTCLHosControlFree(ContextRecord* ctx);
// Follows level and modes. Without memory the last grid stays.
void __glZOXTCLHosCalcTessLevelAndInterpModeParams(ContextRecord* ctx);
}
