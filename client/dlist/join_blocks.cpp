// Optimiser passes that join adjacent blocks: into one primitive if that draws the same, otherwise into one block with
// several primitives.
#include <utility>

#include "client/dlist/list_optimizer.h"
#include "client/dlist/rewrite_list.h"

namespace {

bool sameVertices(const PackedVertexBlock& a, const PackedVertexBlock& b) {
  return a.format == b.format && a.layout == b.layout && a.stride == b.stride;
}

// Adjacent blocks, starting with the record at `at`. join(block, run) decides whether the next one belongs to the run.
struct Run {
  std::uint32_t records = 1, vertices = 0, indices = 0;
  std::uint64_t bytes = 0;
  std::int32_t mode;

  template <class Join>
  Run(ListRecords at, Join join) : mode(at.record().block().mode) {
    add(at.record().block());
    for (at.next(); !at.atEnd() && at.record().isPacked() && join(at.record().block(), *this); at.next()) {
      const PackedVertexBlock& block = at.record().block();
      if (bytes + at.record().size > maxListBytes / 2) return;
      ++records;
      if (block.mode != mode) mode = -1;
      add(block);
    }
  }

 private:
  void add(const PackedVertexBlock& block) {
    bytes += block.bytes();
    vertices += block.vertices;
    indices += (block.indices + 1) & ~1u;
  }
};

// Calls visit(block) for each block of the run; `at` is then after it.
template <class Visit>
void eachOf(const Run& run, ListRecords& at, Visit visit) {
  for (std::uint32_t i = 0; i < run.records; ++i, at.next()) visit(at.record().block());
}

void putVertices(ListOutput& out, const Run& run, ListRecords at) {
  eachOf(run, at,
         [&](const PackedVertexBlock& block) { out.put(block.vertex(0), std::size_t{block.vertices} * block.stride); });
}

// Only independent elements can be merged into one primitive. One that has this many vertices is not extended further.
std::uint32_t mergeLimit(std::int32_t mode) {
  return mode == GL_POINTS || mode == GL_LINES ? 128 : mode == GL_TRIANGLES ? 64 : 0;
}

void merge(ListOutput& out, ListRecords& at) {
  const PackedVertexBlock first = at.record().block();
  constexpr std::uint32_t others = 0x50;  // texture coordinates other than two components for unit 0
  const Run run(at, [&first](const PackedVertexBlock& next, const Run& so) {
    return !(first.format & others) && sameVertices(first, next) && first.mode == next.mode &&
           so.vertices < mergeLimit(first.mode);
  });
  PackedVertexBlock block = first;
  block.vertices = run.vertices;
  out.putHeader(LIST_FastDrawArrays, block.bytes());
  out.put(block);
  putVertices(out, run, at);
  eachOf(run, at, [](const PackedVertexBlock&) {});
}

void gather(ListOutput& out, ListRecords& at) {
  const PackedVertexBlock first = at.record().block();
  const Run run(at, [&first](const PackedVertexBlock& next, const Run&) {
    return sameVertices(first, next) && !first.indices == !next.indices;
  });
  if (run.records == 1) {
    out.put(at.record());
    return at.next();
  }
  PackedVertexBlock block = first;
  block.draws = run.records;
  block.mode = run.mode;
  block.vertices = run.vertices;
  block.indices = run.indices;
  out.putHeader(run.indices ? LIST_FastMultiDrawElements : LIST_FastMultiDrawArrays, block.bytes());
  out.put(block);
  putVertices(out, run, at);
  const auto table = [&](auto valueOf) {
    ListRecords from = at;
    eachOf(run, from, [&](const PackedVertexBlock& each) { out.put(std::uint32_t{valueOf(each)}); });
  };
  const auto sums = [&](auto sizeOf) {
    std::uint32_t sum = 0;
    table([&](const PackedVertexBlock& each) { return std::exchange(sum, sum + sizeOf(each)); });
  };
  if (run.indices) {
    ListRecords from = at;
    eachOf(run, from, [&out](const PackedVertexBlock& each) {
      out.put(each.indexList(), (2 * std::size_t{each.indices} + 3) / 4 * 4);
    });
  }
  const auto vertices = [](const PackedVertexBlock& each) { return each.vertices; };
  sums(vertices);
  table(vertices);
  if (run.indices) {
    sums([](const PackedVertexBlock& each) { return (each.indices + 1) & ~1u; });
    table([](const PackedVertexBlock& each) { return each.indices; });
  }
  if (run.mode == -1) table([](const PackedVertexBlock& each) { return static_cast<std::uint32_t>(each.mode); });
  eachOf(run, at, [](const PackedVertexBlock&) {});
}

// join(output, at) writes the block at `at`, with those that belong to it, and advances `at` past them. Returns the
// number of blocks written.
template <class Join>
std::uint32_t joinBlocks(ListOutput& out, const DisplayList* list, Join join) {
  std::uint32_t blocks = 0;
  for (ListRecords at(list->first); !at.atEnd();) {
    if (at.record().isPacked()) {
      join(out, at);
      ++blocks;
    } else {
      out.put(at.record());
      at.next();
    }
  }
  return blocks;
}

}  // namespace

extern "C" {

// Strips are not joined here: the connecting triangles would be visible with unfilled polygons or stippled lines, which
// is only known when the list runs. The chip's copy has them joined for all other cases.
void __glDlistOptMergeFastArrays(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis) {
  rewriteWithin(ctx, list, list->bytes, [=](ListOutput& out) {
    analysis->packed = joinBlocks(out, list, merge);
    return true;
  });
  if (analysis->packed == 1) analysis->passes &= ~std::uint32_t{LIST_GATHER};
}

void __glDlistOptMergeMultiDraw(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis) {
  rewriteWithin(ctx, list, list->bytes + 20ull * analysis->packed, [=](ListOutput& out) {
    analysis->packed = joinBlocks(out, list, gather);
    return true;
  });
}
}
