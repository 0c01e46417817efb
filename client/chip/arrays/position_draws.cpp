// Draws with positions only, or with positions and normals: consecutive vertices share packets, without a header for
// each attribute.
#include <algorithm>

#include "client/chip/arrays/elements.h"
#include "client/chip/arrays/format_emitters.h"
#include "client/chip/draw_writer.h"
#include "client/chip/immediate/entries.h"
#include "client/context/chip/primitives.h"

namespace {

using namespace immediate;

enum class Layout { positions, normalsAndPositions };
constexpr std::uint32_t dwordsOf(Layout layout) { return layout == Layout::positions ? 3 : 6; }
constexpr PacketOpcode opcodeOf(Layout layout) {
  return static_cast<PacketOpcode>(layout == Layout::positions ? 0x2D : 0x2B);
}

// The count in a packet's header limits its length; a primitive may have several packets.
constexpr std::uint32_t longestPacket(Layout layout) { return 0x4000 / dwordsOf(layout); }
constexpr std::uint32_t packetsFor(Layout layout, std::uint32_t count) {
  return (count + longestPacket(layout) - 1) / longestPacket(layout);
}

std::uint32_t* open(std::uint32_t* out, GLenum mode) {
  return writeRegister(out, REG_PRIMITIVE, __TavikTCLprimToHwTable[mode]);
}

struct Sources {
  explicit Sources(const VertexArrayState& arrays)
      : position(arrays.arrays[ARRAY_VERTEX]), normal(arrays.arrays[ARRAY_NORMAL]) {}
  ElementSource position, normal;
};

// `element` returns the array element of the i-th vertex.
template <Layout layout, class Element>
std::uint32_t* writeVertices(std::uint32_t* out, const Sources& from, std::uint32_t count, Element element) {
  for (std::uint32_t done = 0; done < count;) {
    const std::uint32_t end = done + std::min(count - done, longestPacket(layout));
    *out++ = operationHeader(opcodeOf(layout), (end - done) * dwordsOf(layout));
    for (; done < end; ++done) {
      const std::int64_t i = element(done);
      if constexpr (layout == Layout::normalsAndPositions) out = copyWords(out, from.normal[i], 3);
      out = copyWords(out, from.position[i], 3);
    }
  }
  return out;
}

// Dwords besides the vertices; `common`: they may share one normal.
std::uint32_t headerDwords(const ContextRecord* ctx, Layout layout, GLsizei count, bool common = false) {
  return 4 + 2 * ctx->chipContext.primitivePadCount + packetsFor(layout, static_cast<std::uint32_t>(count)) + common;
}
std::uint64_t roomNeeded(Layout layout, std::uint32_t header, GLsizei count) {
  return header + std::uint64_t{dwordsOf(layout)} * static_cast<std::uint32_t>(count);
}

bool oneNormal(const ElementSource& normal, std::int64_t first, std::int64_t end) {
  for (std::int64_t i = first + 1; i < end; ++i)
    if (std::memcmp(normal[i], normal[first], 12) != 0) return false;
  return true;
}

template <Layout layout>
void drawElements(ContextRecord* ctx, DrawElementsEmitter self, GLenum mode, GLsizei count, GLenum type,
                  const void* indices) {
  const std::uint32_t header = headerDwords(ctx, layout, count);
  DrawWriter draw(ctx, FEED_INLINE, roomNeeded(layout, header, count));
  if (!draw) return __glTavikBreakDrawElements(ctx, self, header, dwordsOf(layout), mode, count, type, indices);
  const Sources from(ctx->vertex.arrays);
  std::uint32_t* out = open(draw.position(), mode);
  withIndices(type, indices, [&](const auto* index) {
    out = writeVertices<layout>(out, from, static_cast<std::uint32_t>(count),
                                [index](std::uint32_t i) { return static_cast<std::int64_t>(index[i]); });
  });
  draw.at(closePrimitive(ctx, out));
}

}  // namespace

extern "C" {

void __TavikTCLDrawArraysV3F(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count) {
  constexpr Layout layout = Layout::positions;
  const std::uint32_t header = headerDwords(ctx, layout, count);
  DrawWriter draw(ctx, FEED_INLINE, roomNeeded(layout, header, count));
  if (!draw)
    return __glTavikBreakDrawArrays(ctx, __TavikTCLDrawArraysV3F, header, dwordsOf(layout), mode, first, count);
  std::uint32_t* const out =
      writeVertices<layout>(open(draw.position(), mode), Sources(ctx->vertex.arrays), static_cast<std::uint32_t>(count),
                            [first](std::uint32_t i) { return std::int64_t{first} + i; });
  draw.at(closePrimitive(ctx, out));
}

void __TavikTCLDrawArraysV3FN3F(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count) {
  constexpr Layout layout = Layout::normalsAndPositions;
  const std::uint32_t header = headerDwords(ctx, layout, count, true);
  DrawWriter draw(ctx, FEED_INLINE, roomNeeded(layout, header, count));
  if (!draw)
    return __glTavikBreakDrawArrays(ctx, __TavikTCLDrawArraysV3FN3F, header, dwordsOf(layout), mode, first, count);
  const Sources from(ctx->vertex.arrays);
  const auto element = [first](std::uint32_t i) { return std::int64_t{first} + i; };
  const auto vertices = static_cast<std::uint32_t>(count);
  std::uint32_t* out = open(draw.position(), mode);
  if (oneNormal(from.normal, first, std::int64_t{first} + count)) {
    *out++ = registerHeader(REG_NORMAL, 3);
    out = copyWords(out, from.normal[first], 3);
    out = writeVertices<Layout::positions>(out, from, vertices, element);
  } else {
    out = writeVertices<layout>(out, from, vertices, element);
  }
  draw.at(closePrimitive(ctx, out));
}

void __TavikTCLDrawElementsV3F(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices) {
  drawElements<Layout::positions>(ctx, __TavikTCLDrawElementsV3F, mode, count, type, indices);
}
void __TavikTCLDrawElementsV3FN3F(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices) {
  drawElements<Layout::normalsAndPositions>(ctx, __TavikTCLDrawElementsV3FN3F, mode, count, type, indices);
}

#define MULTI(name)                                                                                                 \
  void __TavikTCLMultiDrawArrays##name(ContextRecord* ctx, GLenum mode, const GLint* firsts, const GLsizei* counts, \
                                       GLsizei draws) {                                                             \
    for (GLsizei i = 0; i < draws; ++i)                                                                             \
      if (firsts[i] >= 0 && counts[i] > 0) __TavikTCLDrawArrays##name(ctx, mode, firsts[i], counts[i]);             \
  }
MULTI(V3F)
MULTI(V3FN3F)
}
