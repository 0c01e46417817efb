// Tessellates PN triangles for the chip's vertex engine. The CPU computes the vertices of each patch from precomputed
// weights; they are then drawn like other buffered vertices.
#include <algorithm>
#include <bit>
#include <cmath>

#include "client/chip/buffered/buffered_vertices.h"
#include "client/context/context.h"

namespace {

struct Point {
  float x, y, z;
};
Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
Point operator*(float f, Point a) { return {f * a.x, f * a.y, f * a.z}; }
float dot(Point a, Point b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
Point pointAt(const float* v) { return {v[0], v[1], v[2]}; }
void store(float* to, Point v) { to[0] = v.x, to[1] = v.y, to[2] = v.z; }

// Values that all vertices of a patch share. Edge i leads from corner i to the next one.
template <bool cubic, bool quadratic>
struct Patch {
  Point corner[3], normal[3], edge[3];
  float before[3], after[3];  // rise of the edges to and from a corner above its plane
  float mirrored[3];

  Patch(const TCLVertexCache& cache, const std::uint32_t (&vertex)[3]) {
    for (int i = 0; i < 3; ++i) {
      corner[i] = pointAt(cache.own.vectors[BUFFERED_POSITION][vertex[i]]);
      normal[i] = pointAt(cache.own.vectors[BUFFERED_NORMAL][vertex[i]]);
    }
    if constexpr (!cubic && !quadratic) return;
    for (int i = 0; i < 3; ++i) edge[i] = corner[(i + 1) % 3] - corner[i];
    for (int i = 0; i < 3; ++i) {
      before[i] = dot(normal[i], edge[(i + 2) % 3]);
      after[i] = dot(normal[i], edge[i]);
      const float length = dot(edge[i], edge[i]);
      mirrored[i] = length > 0 ? dot(edge[i], normal[i] + normal[(i + 1) % 3]) / length : 0;
    }
  }

  // `sample` has the vertex's coefficients for the patch's modes, including the corners' weights.
  Point positionAt(const float* sample, const float (&weight)[3]) const {
    Point result = weight[0] * corner[0] + weight[1] * corner[1] + weight[2] * corner[2];
    if constexpr (cubic)
      for (int i = 0; i < 3; ++i) result = result + (sample[i] * before[i] + sample[4 + i] * after[i]) * normal[i];
    return result;
  }
  Point normalAt(const float* sample, const float (&weight)[3]) const {
    Point result = weight[0] * normal[0] + weight[1] * normal[1] + weight[2] * normal[2];
    if constexpr (quadratic)
      for (int i = 0; i < 3; ++i) result = result + sample[(cubic ? 8 : 4) + i] * mirrored[i] * edge[i];
    const float length = std::sqrt(dot(result, result));
    return length > 0 ? 1 / length * result : result;
  }
};

void blend(const TCLVertexCache& cache, int array, const std::uint32_t (&vertex)[3], const float (&weight)[3],
           std::uint32_t sample) {
  if (array < BUFFERED_VECTOR_COUNT) {
    const auto& from = cache.own.vectors[array];
    const float *a = from[vertex[0]], *b = from[vertex[1]], *c = from[vertex[2]];
    float* const to = cache.patch->vectors[array][sample];
    for (int i = 0; i < 4; ++i) to[i] = weight[0] * a[i] + weight[1] * b[i] + weight[2] * c[i];
  } else {
    const auto& from = cache.own.scalars[array - BUFFERED_VECTOR_COUNT];
    cache.patch->scalars[array - BUFFERED_VECTOR_COUNT][sample] =
        weight[0] * from[vertex[0]] + weight[1] * from[vertex[1]] + weight[2] * from[vertex[2]];
  }
}

constexpr std::uint64_t bit(int array) { return std::uint64_t{1} << array; }
constexpr std::uint64_t ownWay = bit(BUFFERED_POSITION) | bit(BUFFERED_NORMAL) | bit(BUFFERED_EDGE);
constexpr std::uint64_t material = 0x3FFull << BUFFERED_MATERIAL;  // with the shininess of both faces

// Swaps the tessellated patch in for the cache's own vertices while it is drawn.
class PatchInPlace {
 public:
  PatchInPlace(TCLVertexCache& cache, const HosControl& surface)
      : cache_(cache), primitive_(cache.primitive), count_(cache.count) {
    for (int i = 0; i < BUFFERED_ARRAY_COUNT; ++i) cache.arrays[i] = (*cache.patch)[i];
    cache.order = surface.currentIndexList;
    cache.count = static_cast<std::uint32_t>(surface.indexCount);
    cache.primitive = GL_TRIANGLES;
  }
  ~PatchInPlace() {
    for (int i = 0; i < BUFFERED_ARRAY_COUNT; ++i) cache_.arrays[i] = cache_.own[i];
    cache_.order = cache_.inOrder;
    cache_.count = count_;
    cache_.primitive = primitive_;
  }
  PatchInPlace(const PatchInPlace&) = delete;
  PatchInPlace& operator=(const PatchInPlace&) = delete;

 private:
  TCLVertexCache& cache_;
  const GLenum primitive_;
  const std::uint32_t count_;
};

void drawAsIs(ContextRecord* ctx) {
  const TCLVertexCache& cache = *ctx->chipContext.buffered;
  cache.drawPatches[cache.primitive](ctx);
}

enum Walk { Tri, TriStrip, TriFan };

// Without normals, only the colour and the first two coordinate sets are interpolated.
template <bool cubic, bool quadratic, bool normals, Walk walk>
void subdivide(ContextRecord* ctx) {
  TCLVertexCache& cache = *ctx->chipContext.buffered;
  const HosControl& surface = ctx->vertex.curved;
  // After running out of memory, the weights may still be those of other modes.
  const bool fits = surface.posModeIndex == cubic && (!normals || (surface.normalModeIndex != 0) == quadratic);
  if (!surface.currentGrid || !cache.patch || !fits) return drawAsIs(ctx);
  const std::uint32_t triangles = walk == Tri ? cache.count / 3 : cache.count - 2;
  const std::uint64_t blended =
      (normals ? cache.read : bit(BUFFERED_COLOR) | bit(BUFFERED_TEX_COORD) | bit(BUFFERED_TEX_COORD + 1)) & ~ownWay;
  const std::uint64_t arrays = blended | (cache.extras & EXTRA_MATERIAL ? material : 0);
  const int stride = 4 * surface.stride();
  const PatchInPlace place(cache, surface);
  std::fill_n((*cache.patch)[BUFFERED_EDGE], patchSlots, ctx->attribs.current.edgeFlag ? 1.0f : 0.0f);
  for (std::uint32_t t = 0; t < triangles; ++t) {
    const std::uint32_t odd = t % 2;
    const std::uint32_t vertex[3] = {walk == Tri        ? 3 * t
                                     : walk == TriStrip ? t + odd
                                                        : 0,
                                     walk == Tri        ? 3 * t + 1
                                     : walk == TriStrip ? t + 1 - odd
                                                        : t + 1,
                                     walk == Tri ? 3 * t + 2 : t + 2};
    const Patch<cubic, quadratic> patch(cache, vertex);
    const float* sample = surface.currentGrid;
    for (std::uint32_t i = 0; i < static_cast<std::uint32_t>(surface.vertexCount); ++i, sample += stride) {
      const float weight[3] = {sample[cubic ? 3 : 0], sample[cubic ? 7 : 1], sample[cubic ? 11 : 2]};
      float* const position = cache.patch->vectors[BUFFERED_POSITION][i];
      store(position, patch.positionAt(sample, weight));
      position[3] = 1;
      if constexpr (normals) store(cache.patch->vectors[BUFFERED_NORMAL][i], patch.normalAt(sample, weight));
      for (std::uint64_t left = arrays; left; left &= left - 1) blend(cache, std::countr_zero(left), vertex, weight, i);
    }
    cache.drawPatches[GL_TRIANGLES](ctx);
  }
}

}  // namespace

// The fast ones handle only positions, colours and two coordinate sets. Without normals, their mode makes no
// difference.
#define SUBDIVIDERS(SUBDIVIDER)                                 \
  SUBDIVIDER(PosCubicNormEither, Fast, true, false, false)      \
  SUBDIVIDER(PosLinearNormQuadratic, Fast, false, false, false) \
  SUBDIVIDER(PosLinearNormLinear, Fast, false, false, false)    \
  SUBDIVIDER(PosCubicNormQuadratic, Slow, true, true, true)     \
  SUBDIVIDER(PosLinearNormQuadratic, Slow, false, true, true)   \
  SUBDIVIDER(PosCubicNormLinear, Slow, true, false, true)       \
  SUBDIVIDER(PosLinearNormLinear, Slow, false, false, true)

extern "C" {

#define SUBDIVIDER(modes, speed, cubic, quadratic, normals)                \
  void __glZOXTCLSwPNTri##modes##TessTri##speed(ContextRecord* ctx) {      \
    subdivide<cubic, quadratic, normals, Tri>(ctx);                        \
  }                                                                        \
  void __glZOXTCLSwPNTri##modes##TessTriStrip##speed(ContextRecord* ctx) { \
    subdivide<cubic, quadratic, normals, TriStrip>(ctx);                   \
  }                                                                        \
  void __glZOXTCLSwPNTri##modes##TessTriFan##speed(ContextRecord* ctx) {   \
    subdivide<cubic, quadratic, normals, TriFan>(ctx);                     \
  }
SUBDIVIDERS(SUBDIVIDER)
#undef SUBDIVIDER

void __glZOXTCLSwPNTriangleSubdivideNoOp(ContextRecord* ctx) { drawAsIs(ctx); }

// Index: linear positions + 2 * linear normals + 4 * slow.
#define NO __glZOXTCLSwPNTriangleSubdivideNoOp
#define ROW(modes, speed)                                                                                    \
  {                                                                                                          \
    NO, NO, NO, NO, __glZOXTCLSwPNTri##modes##TessTri##speed, __glZOXTCLSwPNTri##modes##TessTriStrip##speed, \
        __glZOXTCLSwPNTri##modes##TessTriFan##speed, NO, NO, NO                                              \
  }
const ContextProc __glZOXTCLSwPNTriangleSubdivideProcs[8][10] = {
    ROW(PosCubicNormEither, Fast),  ROW(PosLinearNormQuadratic, Fast), ROW(PosCubicNormEither, Fast),
    ROW(PosLinearNormLinear, Fast), ROW(PosCubicNormQuadratic, Slow),  ROW(PosLinearNormQuadratic, Slow),
    ROW(PosCubicNormLinear, Slow),  ROW(PosLinearNormLinear, Slow)};
}
