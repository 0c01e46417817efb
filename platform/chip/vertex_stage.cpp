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

// The coordinate in grid steps, rounded, and limited to what the set-up unit's arithmetic bears.
LANES_INLINE void toGrid(Lanes& to, const Lanes& pixels, float grid) {
  constexpr float limit = 1 << 25;
  floorOf(to, pixels * grid + 0.5f);
  to = to > -limit ? to : Lanes{} - limit;
  to = to < limit ? to : Lanes{} + limit;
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
    for (unsigned i = 0; i < 6; ++i) {
      if (!(view.planesOn >> i & 1)) continue;
      const Vector& plane = view.planes[i];
      mark(outside::planes + i, plane[0] * x + plane[1] * y + plane[2] * z + plane[3] * w);
    }
  }

  Lanes window[3] = {x, y, z};
  for (unsigned i = 0; i < 3; ++i) {
    const bool divided = !(view.control >> (i == 2 ? 9 : 8) & 1);
    if (divided) window[i] = window[i] / w;
    if (view.control >> (2 * i) & 1) window[i] = window[i] * view.scale[i];
    if (view.control >> (2 * i + 1) & 1) window[i] = window[i] + view.offset[i];
  }
  // Infinite or no number at all: the difference to itself is not 0.
  const Lanes sum = window[0] + window[1] + window[2] + vertex.oneOverW;
  codes |= ((sum - sum) != 0.0f) & static_cast<std::int32_t>(outside::nowhereBit);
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

template <class Component>
LANES_INLINE void readInteger(Lanes& to, const Element& element, const std::byte* const* at, unsigned component) {
  for (unsigned i = 0; i < laneCount; ++i) {
    Component value;
    std::memcpy(&value, at[i] + component * sizeof value, sizeof value);
    to[i] = static_cast<float>(value);
  }
  if (!element.normalised) return;
  constexpr float most = sizeof(Component) == 1 ? 255.0f : 65535.0f;
  to = element.isSigned ? (2.0f * to + 1.0f) / most : to / most;
}

LANES_INLINE void readElement(const Element& element, const std::uint32_t* ids, Row* rows) {
  const std::byte* at[laneCount];
  for (unsigned i = 0; i < laneCount; ++i) at[i] = element.data + element.stride * ids[i];
  constexpr std::uint8_t components[8] = {1, 2, 3, 4, 4, 0, 2, 4};
  for (unsigned lane = 0; lane < 4; ++lane) {
    if (!(element.written >> lane & 1)) continue;
    Lanes& to = rows[element.to + lane].lanes;
    const unsigned select = element.selects[lane];
    if (select >= components[element.type]) {
      broadcast(to, select == 5 || select == 3 ? 1.0f : 0.0f);
    } else if (element.type <= 3) {
      for (unsigned i = 0; i < laneCount; ++i) std::memcpy(reinterpret_cast<float*>(&to) + i, at[i] + 4 * select, 4);
    } else if (element.type == 4) {
      element.isSigned ? readInteger<std::int8_t>(to, element, at, select)
                       : readInteger<std::uint8_t>(to, element, at, select);
    } else {
      element.isSigned ? readInteger<std::int16_t>(to, element, at, select)
                       : readInteger<std::uint16_t>(to, element, at, select);
    }
  }
}

LANES_INLINE void shade(const VertexJob& job, Row* rows, std::uint32_t first, std::uint32_t end, VertexRoom& to) {
  const OutputMap& outputs = job.outputs;
  for (std::uint32_t start = first; start < end; start += laneCount) {
    const unsigned count = std::min(laneCount, end - start);
    // Lanes without a vertex repeat the last one.
    std::uint32_t ids[laneCount];
    for (unsigned i = 0; i < laneCount; ++i) {
      const std::uint32_t vertex = start + std::min(i, count - 1);
      ids[i] = job.ids ? job.ids[vertex] : vertex - job.firstId;
    }
    for (const Element& element : job.elements) readElement(element, ids, rows);
    runProgram(*job.program, job.constants, rows);

    Projected position;
    for (unsigned i = 0; i < 4; ++i) position.clip[i] = rows[outputs.position[i]].lanes;
    project(job.view, position);
    for (unsigned i = 0; i < count; ++i) {
      Vertex& vertex = to[start + i];
      storePosition(vertex, position, i);
      vertex.pointSize = rows[outputs.pointSize].lanes[i];
      vertex.edge = job.edges ? job.edges[start + i] : 1;
    }
    for (unsigned value = 0; value < outputs.values; ++value) {
      Lanes lanes = rows[outputs.rows[value]].lanes;
      if (value < outputs.limitedValues) {
        lanes = lanes > 0.0f ? lanes : Lanes{};
        lanes = lanes < 1.0f ? lanes : Lanes{} + 1.0f;
      }
      for (unsigned i = 0; i < count; ++i) to[start + i].values()[value] = lanes[i];
    }
  }
}

// The same arithmetic for every processor; a wider one does more of it at once.
void shadePlain(const VertexJob& job, Row* rows, std::uint32_t first, std::uint32_t end, VertexRoom& to) {
  shade(job, rows, first, end, to);
}
[[gnu::target("avx2")]] void shadeWide(const VertexJob& job, Row* rows, std::uint32_t first, std::uint32_t end,
                                       VertexRoom& to) {
  shade(job, rows, first, end, to);
}

}  // namespace

void shadeVertices(const VertexJob& job, Row* rows, std::uint32_t first, std::uint32_t end, VertexRoom& to) {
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
