// Packets of buffered primitives: which vertices the chip gets, and in which order.
#include "client/chip/buffered/buffered_vertices.h"

#include <algorithm>
#include <numeric>

#include "client/chip/buffered/buffered_entries.h"
#include "client/chip/buffers/drawing_context.h"
#include "client/context/chip/stream_control.h"
#include "client/context/chip/validation.h"

extern "C" void __TavikEndPrimVcacheP0C0(ContextRecord* ctx);

namespace {

// A primitive: its code on the chip, and the x of its vertices.
struct Primitive {
  std::uint32_t code;
  std::vector<int> vertices;
  bool operator==(const Primitive&) const = default;
};

std::vector<Primitive> primitivesIn(std::span<const std::uint32_t> packets) {
  std::vector<Primitive> primitives;
  for (const RegisterWrite& write : registerWrites(packets)) {
    if (write.address == REG_PRIMITIVE) primitives.push_back({write.value, {}});
    if (write.address == immediate::REG_POSITION)
      primitives.back().vertices.push_back(static_cast<int>(std::bit_cast<float>(write.value)));
  }
  return primitives;
}

std::vector<int> count(int first, int last) {
  std::vector<int> numbers(static_cast<std::size_t>(last - first + 1));
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}
std::vector<int> joined(std::vector<int> a, const std::vector<int>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

struct Buffered : testing::Test {
  Buffered() {
    TCLVertexCache& cache = *context->chipContext.buffered;
    cache.saveVertex = __glZOXTCLSaveProcTable[1];
    cache.endPrimitive = TavikVcacheEndPrimTable[0];
  }
  // Draws as after a glBegin that has validated.
  std::vector<Primitive> draw(GLenum mode, int vertices) {
    CommandBuffer& commands = context->chipContext.commands;
    TCLVertexCache& cache = *context->chipContext.buffered;
    commands.write = commands.begin;
    cache.primitive = mode;
    cache.count = 0;
    context->dirty.inBeginEnd = 1;
    for (int i = 0; i < vertices; ++i) __glim_TavikTCLVcacheVertex3f(static_cast<float>(i), 0, 0);
    __glim_TavikTCLVcacheEnd();
    EXPECT_EQ(context->dirty.inBeginEnd, 0u);
    return primitivesIn({commands.begin, commands.write});
  }
  DrawingContext context;
};

TEST_F(Buffered, SplitsPrimitivesWhenTheCacheIsFull) {
  using List = std::vector<Primitive>;
  EXPECT_EQ(draw(GL_TRIANGLES, 2), List{});
  EXPECT_EQ(draw(GL_TRIANGLES, 7), (List{{4, count(0, 5)}}));
  EXPECT_EQ(draw(GL_QUAD_STRIP, 7), (List{{14, count(0, 5)}}));
  EXPECT_EQ(draw(GL_TRIANGLES, 150), (List{{4, count(0, 71)}, {4, count(72, 143)}, {4, count(144, 149)}}));
  EXPECT_EQ(draw(GL_LINE_LOOP, 72), (List{{12, count(0, 71)}}));
  EXPECT_EQ(draw(GL_LINE_LOOP, 100), (List{{3, count(0, 71)}, {3, joined(count(71, 99), {0})}}));
  EXPECT_EQ(draw(GL_LINE_LOOP, 10), (List{{12, count(0, 9)}}));  // drawn as a loop again
  EXPECT_EQ(draw(GL_TRIANGLE_STRIP, 73), (List{{6, count(0, 71)}, {6, {70, 71, 72}}}));
  EXPECT_EQ(draw(GL_POLYGON, 73), (List{{15, count(0, 71)}, {15, {0, 71, 72}}}));
}

TEST_F(Buffered, EmitsTheAttributesOfEachRow) {
  constexpr std::uint32_t dwords[33] = {10, 15, 20, 50, 18, 23, 28, 58, 9,  14, 19, 49, 14, 19, 24, 54, 25,
                                        30, 35, 65, 37, 42, 47, 77, 28, 33, 38, 68, 33, 38, 43, 73, 60};
  TCLVertexCache& cache = *context->chipContext.buffered;
  CommandBuffer& commands = context->chipContext.commands;
  cache.primitive = GL_TRIANGLES;
  cache.count = 3;
  for (int row = 0; row < 33; ++row) {
    cache.runEnd = nullptr;
    commands.write = commands.begin;
    TavikVcacheEndPrimTable[row][GL_TRIANGLES](context.get());
    EXPECT_EQ(commands.write - commands.begin, 4 + 3 * dwords[row]) << row;
    EXPECT_EQ(commands.write[-7], 0x000308C0u) << row;  // the position comes last
  }
}

TEST_F(Buffered, SavesTheSelectedAttributes) {
  TCLVertexCache& cache = *context->chipContext.buffered;
  CurrentAttributes& current = context->attribs.current;
  for (int unit = 0; unit < 4; ++unit) current.texCoord[unit][0] = 10.0f + static_cast<float>(unit);
  current.fogCoord = -2.5f;
  context->chip.writeFogCoord = __TavikTCLVcacheStoreFogCoord;
  context->vertexPrograms.ffx.activeUnitCount = 2;
  context->vertexPrograms.ffx.activeUnits[0] = 0, context->vertexPrograms.ffx.activeUnits[1] = 2;
  cache.count = 5;
  __glZOXTCLSaveProcTable[72](context.get(), &current);
  EXPECT_EQ(cache.own.vectors[BUFFERED_TEX_COORD][5][0], 10);
  EXPECT_EQ(cache.own.vectors[BUFFERED_TEX_COORD + 1][5][0], 0);
  EXPECT_EQ(cache.own.vectors[BUFFERED_TEX_COORD + 2][5][0], 12);
  EXPECT_EQ(cache.own.vectors[BUFFERED_COLOR][5][0], 1);
  EXPECT_EQ((*cache.arrays[BUFFERED_FOG_COORD]), 0);
  EXPECT_EQ(cache.arrays[BUFFERED_FOG_COORD][5], -2.5f);
  for (const int unused : {0, 12, 24, 36, 48, 60, 75}) EXPECT_EQ(__glZOXTCLSaveProcTable[unused], nullptr);
  __glim_TavikTCLVcacheVertex2s(1, 2);
  EXPECT_EQ(std::vector(cache.own.vectors[BUFFERED_POSITION][5], cache.own.vectors[BUFFERED_POSITION][6]),
            (std::vector<float>{1, 2, 0, 1}));
}

// There is one stream for each attribute that the current state reads, with an element for every vertex.
TEST_F(Buffered, DrawsFromStreams) {
  std::vector<std::uint32_t> room(1024);
  VertexBuffer& buffer = context->chipContext.commands.vertices;
  buffer = {.begin = room.data(), .end = room.data() + room.size(), .write = room.data(), .chipAddress = 0x300000};
  context->vertex.arrays.enableMask = 0;
  __TavikTCLPickVertexArrayProcs(context.get());
  ASSERT_EQ(context->chipContext.arrays.count, 2u);
  TCLVertexCache& cache = *context->chipContext.buffered;
  cache.endPrimitive = TavikVcacheMeshEndPrimTable;
  cache.drawStreams = TavikVcacheMeshDrawTable;
  draw(GL_TRIANGLES, 4);
  const CommandBuffer& commands = context->chipContext.commands;
  const std::vector<std::uint32_t> packets(commands.begin, commands.write);
  const auto streams = std::ranges::find(packets, 0xC0032F00u);
  ASSERT_GE(packets.end() - streams, 8);
  const std::uint32_t positions = streams[3], colors = streams[4];
  EXPECT_EQ(streams[1], 2u);
  EXPECT_EQ(streams[2], 0x04040404u);
  EXPECT_EQ(colors - positions, 3 * 16u);
  EXPECT_EQ(streams[5], 0xC0012800u);
  EXPECT_EQ(streams[7], 3u << 16 | 0x24);
  const std::uint32_t* const data = room.data() + (positions - 0x300000) / 4;
  for (std::uint32_t i = 0; i < 3; ++i) {
    EXPECT_EQ(std::bit_cast<float>(data[4 * i]), static_cast<float>(i));
    EXPECT_EQ(std::bit_cast<float>(data[12 + 4 * i]), 1);
  }
}

}  // namespace
