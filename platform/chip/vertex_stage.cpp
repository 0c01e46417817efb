#include "platform/chip/vertex_stage.h"

#include <algorithm>

#include "platform/chip/vertex_program_run.h"

namespace chip {

namespace {

struct Projected {
  Lanes clip[4];
  Lanes x, y, z, oneOverW;
  IntLanes outside;
};

// Converts pixels to grid steps, rounded and limited to the range of the setup unit's arithmetic.
LANES_INLINE void toGrid(Lanes& to, const Lanes& pixels, float grid) {
  constexpr float limit = 1 << 25;
  floorOf(to, pixels * grid + 0.5f);
  to = to > -limit ? to : Lanes{} - limit;
  to = to < limit ? to : Lanes{} + limit;
}

typedef double WideLanes __attribute__((vector_size(8 * laneCount)));

// Sets the bit for vertices beyond the plane. In doubles, as in the clipper: if a corner in the plane were outside for
// only one of two neighbours, these would not meet.
LANES_INLINE void markBeyond(IntLanes& codes, std::int32_t bit, const Vector& plane, const Lanes (&clip)[4]) {
  WideLanes distance{};
  for (unsigned i = 0; i < 4; ++i) distance += double{plane[i]} * __builtin_convertvector(clip[i], WideLanes);
  codes |= __builtin_convertvector(distance < 0.0, IntLanes) & bit;
}

LANES_INLINE void project(const View& view, Projected& vertex) {
  const Lanes &x = vertex.clip[0], &y = vertex.clip[1], &z = vertex.clip[2], &w = vertex.clip[3];
  if (!view.dividesByW()) broadcast(vertex.clip[3], 1.0f);
  vertex.oneOverW = 1.0f / w;

  IntLanes codes{};
  const auto mark = [&](unsigned bit, const Lanes& distance) __attribute__((always_inline)) {
    codes |= (distance < 0.0f) & (1 << bit);
  };
  if (view.clips) {
    const auto sides = [&](unsigned coordinate, float discard, float clip) __attribute__((always_inline)) {
      if (!view.inClipSpace(coordinate)) return;
      const Lanes& at = vertex.clip[coordinate];
      mark(outside::discard + 2 * coordinate, w * discard + at);
      mark(outside::discard + 2 * coordinate + 1, w * discard - at);
      mark(outside::sides + 2 * coordinate, w * clip + at);
      mark(outside::sides + 2 * coordinate + 1, w * clip - at);
    };
    sides(0, view.discardAdjust[0], view.clipAdjust[0]);
    sides(1, view.discardAdjust[1], view.clipAdjust[1]);
    sides(2, 1.0f, 1.0f);
    for (unsigned i = 0; i < 6; ++i)
      if (view.planesOn >> i & 1) markBeyond(codes, 1 << (outside::planes + i), view.planes[i], vertex.clip);
  }

  Lanes window[3] = {x, y, z};
  for (unsigned i = 0; i < 3; ++i) {
    const bool divided = !(view.control >> (i == 2 ? 9 : 8) & 1);
    if (divided) window[i] = window[i] / w;
    if (view.control >> (2 * i) & 1) window[i] = window[i] * view.scale[i];
    if (view.control >> (2 * i + 1) & 1) window[i] = window[i] + view.offset[i];
  }
  // For infinity and NaN the difference to itself is not 0.
  const Lanes sum = window[0] + window[1] + window[2] + vertex.oneOverW;
  codes |= ((sum - sum) != 0.0f) & static_cast<std::int32_t>(outside::invalidBit);
  toGrid(vertex.x, window[0], view.grid);
  vertex.x += view.windowOffset;
  toGrid(vertex.y, window[1], view.grid);
  vertex.z = window[2] > 0.0f ? window[2] : Lanes{};
  vertex.z = vertex.z < 1.0f ? vertex.z : Lanes{} + 1.0f;
  vertex.outside = codes;
}

LANES_INLINE void storePosition(Vertex& to, const Projected& from, unsigned lane) {
  for (unsigned i = 0; i < 4; ++i) to.clip[i] = from.clip[i][lane];
  to.x = static_cast<std::int32_t>(from.x[lane]);
  to.y = static_cast<std::int32_t>(from.y[lane]);
  to.z = from.z[lane];
  to.oneOverW = from.oneOverW[lane];
  to.outside = static_cast<std::uint32_t>(from.outside[lane]);
}

// Four words of each of eight vertices, as in memory. Rows have one word of eight vertices instead.
struct Quads {
  __m128 of[laneCount];
};
LANES_INLINE void toQuads(Quads& to, const Lanes& a, const Lanes& b, const Lanes& c, const Lanes& d) {
  for (unsigned half = 0; half < laneCount; half += 4) {
    __m128 rows[4];
    const Lanes* const from[4] = {&a, &b, &c, &d};
    for (unsigned i = 0; i < 4; ++i) rows[i] = _mm_loadu_ps(reinterpret_cast<const float*>(from[i]) + half);
    _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
    for (unsigned i = 0; i < 4; ++i) to.of[half + i] = rows[i];
  }
}
LANES_INLINE void storeQuads(const Quads& quads, float* to, std::size_t stride, unsigned count) {
  if (count == laneCount) {
    for (unsigned i = 0; i < laneCount; ++i) _mm_store_ps(to + i * stride, quads.of[i]);
  } else {
    for (unsigned i = 0; i < count; ++i) _mm_store_ps(to + i * stride, quads.of[i]);
  }
}

// Loads an element of eight vertices, one row for each of its words.
LANES_INLINE void readWords(Lanes* words, unsigned count, const std::byte* const* at) {
  if (count == 4) {
    for (unsigned half = 0; half < laneCount; half += 4) {
      __m128 quads[4];
      for (unsigned i = 0; i < 4; ++i) quads[i] = _mm_loadu_ps(reinterpret_cast<const float*>(at[half + i]));
      _MM_TRANSPOSE4_PS(quads[0], quads[1], quads[2], quads[3]);
      for (unsigned i = 0; i < 4; ++i) _mm_storeu_ps(reinterpret_cast<float*>(&words[i]) + half, quads[i]);
    }
    return;
  }
  for (unsigned k = 0; k < count; ++k) {
    std::int32_t word[laneCount];
    for (unsigned i = 0; i < laneCount; ++i) std::memcpy(&word[i], at[i] + 4 * k, 4);
    words[k] =
        reinterpret_cast<Lanes>(IntLanes{word[0], word[1], word[2], word[3], word[4], word[5], word[6], word[7]});
  }
}

LANES_INLINE void readElement(const Element& element, const std::uint32_t* ids, Row* rows) {
  const std::byte* at[laneCount];
  for (unsigned i = 0; i < laneCount; ++i) at[i] = element.data + element.stride * ids[i];
  Lanes words[4];
  readWords(words, elementBytes(element.type) / 4, at);
  constexpr std::uint8_t components[8] = {1, 2, 3, 4, 4, 0, 2, 4};
  for (unsigned lane = 0; lane < 4; ++lane) {
    if (!(element.written >> lane & 1)) continue;
    Lanes& to = rows[element.to + lane].lanes;
    const unsigned select = element.selects[lane];
    if (select >= components[element.type]) {
      broadcast(to, select == 5 || select == 3 ? 1.0f : 0.0f);
    } else if (element.type <= 3) {
      to = words[select];
    } else {
      const int bits = element.type == 4 ? 8 : 16;
      const IntLanes packed = reinterpret_cast<IntLanes>(words[select * bits / 32]);
      const int shift = static_cast<int>(select) * bits % 32;
      const IntLanes whole =
          element.isSigned ? packed << (32 - bits - shift) >> (32 - bits) : packed >> shift & ((1 << bits) - 1);
      to = __builtin_convertvector(whole, Lanes);
      if (element.normalised) to = (element.isSigned ? 2.0f * to + 1.0f : to) / static_cast<float>((1 << bits) - 1);
    }
  }
}

LANES_INLINE void shade(const VertexJob& job, Row* rows, std::uint32_t first, std::uint32_t end, VertexStorage& to) {
  const OutputMap& outputs = job.outputs;
  for (std::uint32_t start = first; start < end; start += laneCount) {
    const unsigned count = std::min(laneCount, end - start);
    // Lanes without a vertex repeat the last one.
    std::uint32_t ids[laneCount];
    for (unsigned i = 0; i < laneCount; ++i) {
      const std::uint32_t vertex = start + std::min(i, count - 1);
      ids[i] = job.ids ? job.ids[vertex] : vertex - job.firstId;
    }
    resetRows(*job.program, rows);
    for (const Element& element : job.elements) readElement(element, ids, rows);
    runProgram(*job.program, job.constants, rows);

    Projected position;
    for (unsigned i = 0; i < 4; ++i) position.clip[i] = rows[outputs.position[i]].lanes;
    project(job.view, position);
    float* const room = reinterpret_cast<float*>(&to[start]);
    const std::size_t stride = to.strideInFloats();
    Quads quads;
    toQuads(quads, position.clip[0], position.clip[1], position.clip[2], position.clip[3]);
    storeQuads(quads, room, stride, count);
    toQuads(quads, reinterpret_cast<Lanes>(__builtin_convertvector(position.x, IntLanes)),
            reinterpret_cast<Lanes>(__builtin_convertvector(position.y, IntLanes)), position.z, position.oneOverW);
    storeQuads(quads, room + 4, stride, count);
    IntLanes edges = IntLanes{} + 1;
    if (job.edges)
      for (unsigned i = 0; i < count; ++i) edges[i] = job.edges[start + i];
    toQuads(quads, reinterpret_cast<Lanes>(position.outside), rows[outputs.pointSize].lanes,
            reinterpret_cast<Lanes>(edges), Lanes{});
    storeQuads(quads, room + 8, stride, count);
    for (unsigned value = 0; value < outputs.values; value += 4) {
      Lanes four[4];
      for (unsigned i = 0; i < 4; ++i) four[i] = rows[outputs.rows[value + i]].lanes;
      if (value < outputs.limitedValues) {
        for (Lanes& lanes : four) {
          lanes = lanes > 0.0f ? lanes : Lanes{};
          lanes = lanes < 1.0f ? lanes : Lanes{} + 1.0f;
        }
      }
      toQuads(quads, four[0], four[1], four[2], four[3]);
      storeQuads(quads, room + sizeof(Vertex) / 4 + value, stride, count);
    }
  }
}

// The results are the same on every CPU; AVX2 only processes more lanes at once.
void shadePlain(const VertexJob& job, Row* rows, std::uint32_t first, std::uint32_t end, VertexStorage& to) {
  shade(job, rows, first, end, to);
}
[[gnu::target("avx2")]] void shadeWide(const VertexJob& job, Row* rows, std::uint32_t first, std::uint32_t end,
                                       VertexStorage& to) {
  shade(job, rows, first, end, to);
}

}  // namespace

void shadeVertices(const VertexJob& job, Row* rows, std::uint32_t first, std::uint32_t end, VertexStorage& to) {
  static const auto chosen = __builtin_cpu_supports("avx2") ? shadeWide : shadePlain;
  chosen(job, rows, first, end, to);
}

void projectVertex(const View& view, Vertex& vertex) {
  Projected position;
  for (unsigned i = 0; i < 4; ++i) broadcast(position.clip[i], vertex.clip[i]);
  project(view, position);
  storePosition(vertex, position, 0);
}

}  // namespace chip
