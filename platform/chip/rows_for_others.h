// Rows that another core will read. Each goes past this one's cache: lines that the others have read before would first
// have to be fetched back, which takes longer than all else that is done for a vertex.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/chip/vertex_program.h"

namespace chip {

class RowsForOthers {
 public:
  void add(const Vector& row) {
    if (count == rows.size()) rows.resize(std::max<std::size_t>(2 * count, 1024));
    _mm_stream_ps(rows[count++].lanes, _mm_loadu_ps(row.data()));
  }
  bool empty() const { return count == 0; }
  void clear() { count = 0; }
  const std::byte* data() const { return reinterpret_cast<const std::byte*>(rows.data()); }
  void swap(RowsForOthers& other) {
    rows.swap(other.rows);
    std::swap(count, other.count);
  }
  // Before the others look.
  static void publish() { _mm_sfence(); }

 private:
  struct alignas(16) Quad {
    float lanes[4];
  };
  std::vector<Quad> rows;
  std::size_t count = 0;
};

}  // namespace chip
