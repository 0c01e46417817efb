#include "client/context/vertex/curved_grid.h"

#include <array>

#include "client/context/context.h"

namespace {

using Weights = std::array<float, 3>;  // of the three corners

// On an edge the larger weight is 1 minus the smaller one, so that adjacent patches meet exactly.
Weights weightsAt(int segments, int j, int l) {
  const int k = segments - j - l, half = segments / 2;
  const float step = 1.0f / static_cast<float>(segments);
  const auto part = [step](int n) { return static_cast<float>(n) * step; };
  if (k == segments) return {1, 0, 0};
  if (l == segments) return {0, 1, 0};
  if (j == segments) return {0, 0, 1};
  if (k == 0) return l <= half ? Weights{0, part(l), 1 - part(l)} : Weights{0, 1 - part(j), part(j)};
  if (l == 0) return j <= half ? Weights{1 - part(j), 0, part(j)} : Weights{part(k), 0, 1 - part(k)};
  if (j == 0) return k > half ? Weights{1 - part(l), part(l), 0} : Weights{part(k), 1 - part(k), 0};
  return {part(k), part(l), 1 - part(k) - part(l)};
}

void writeSample(const HosControl& control, float* out, const Weights& weights) {
  const auto [a, b, c] = weights;
  const bool cubic = control.posModeIndex, quadratic = control.normalModeIndex;
  float* normals = out + (cubic ? 8 : 4);
  if (cubic) {
    const float h = a * b * c / 2;
    const float coefficients[] = {a * a * c + h,    a * b * b + h,    b * c * c + h,    a,
                                  -(a * a * b + h), -(b * b * c + h), -(a * c * c + h), b};
    std::copy(std::begin(coefficients), std::end(coefficients), out);
    out[11] = c;
  } else {
    std::copy(weights.begin(), weights.end(), out);
  }
  if (quadratic) normals[0] = -2 * a * b, normals[1] = -2 * b * c, normals[2] = -2 * a * c;
}

void* allocate(ContextRecord* ctx, int words) {
  return ctx->imports.calloc(static_cast<std::size_t>(words), sizeof(std::uint32_t));
}

// Null: out of memory.
float* __glZOXTCLHosAllocSampleGrid(ContextRecord* ctx, const HosControl& control) {
  return static_cast<float*>(allocate(ctx, control.vertexCount * 4 * control.stride()));
}

void __glZOXTCLHosBuildSampleGrid(const HosControl& control, float* grid) {
  for (int j = 0; j <= control.segments; ++j)
    for (int l = 0; l <= control.segments - j; ++l, grid += 4 * control.stride())
      writeSample(control, grid, weightsAt(control.segments, j, l));
}

void __glZOXTCLHosBuildIndexList(int segments, std::uint32_t* out) {
  const auto triangle = [&out](std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    *out++ = a, *out++ = b, *out++ = c;
  };
  const auto edge = static_cast<std::uint32_t>(segments);
  for (std::uint32_t row = 0, a = 0; row < edge; ++row) {
    const std::uint32_t samples = edge + 1 - row;
    triangle(a, a + 1, a + samples);
    for (std::uint32_t v = a + 1; v + 1 < a + samples; ++v) {
      triangle(v, v + samples, v + samples - 1);
      triangle(v, v + 1, v + samples);
    }
    a += samples;
  }
}

}  // namespace

extern "C" {

void __glZOXTCLHosControlInit(ContextRecord* ctx) {
  ctx->vertex.curved = {
      .segments = 1, .posModeIndex = 1, .normalModeIndex = 2, .vertexCount = 3, .triangleCount = 1, .indexCount = 3};
}

void __glZOXTCLHosControlFree(ContextRecord* ctx) {
  HosControl& control = ctx->vertex.curved;
  for (std::uint32_t* list : control.indexLists) ctx->imports.free(list);
  for (float* grid : control.sampleGrids) ctx->imports.free(grid);
  control = {};
}

void __glZOXTCLHosCalcTessLevelAndInterpModeParams(ContextRecord* ctx) {
  const PNTriangleState& state = ctx->vertex.pnTriangles;
  HosControl& control = ctx->vertex.curved;
  const std::uint32_t changed = ctx->dirty.dirtyPNTriangleParts;
  if (!(changed & PN_TRIANGLES_ALL)) return;

  HosControl next = control;
  next.level = static_cast<std::int32_t>(state.tessellationLevel);
  next.segments = next.level + 1;
  next.vertexCount = (next.segments + 1) * (next.segments + 2) / 2;
  next.triangleCount = next.segments * next.segments;
  next.indexCount = 3 * next.triangleCount;
  next.posModeIndex = state.pointMode == GL_PN_TRIANGLES_POINT_MODE_CUBIC_ZOX ? 1 : 0;
  next.normalModeIndex = state.normalMode == GL_PN_TRIANGLES_NORMAL_MODE_QUADRATIC_ZOX ? 2 : 0;
  next.gridIndex = next.level * 4 + next.posModeIndex + next.normalModeIndex;

  std::uint32_t*& list = control.indexLists[next.level];
  if (!list && (list = static_cast<std::uint32_t*>(allocate(ctx, next.indexCount))))
    __glZOXTCLHosBuildIndexList(next.segments, list);
  float*& grid = control.sampleGrids[next.gridIndex];
  if (!grid && (grid = __glZOXTCLHosAllocSampleGrid(ctx, next))) __glZOXTCLHosBuildSampleGrid(next, grid);
  if (!list || !grid) return;
  std::copy(std::begin(control.indexLists), std::end(control.indexLists), next.indexLists);
  std::copy(std::begin(control.sampleGrids), std::end(control.sampleGrids), next.sampleGrids);
  next.currentIndexList = list;
  next.currentGrid = grid;
  control = next;
}
}
