#include "client/chip/draw_writer.h"

#include "client/chip/arrays/draw_entries.h"
#include "client/chip/buffers/drawing_context.h"
#include "client/chip/immediate/entries.h"
#include "client/context/chip/transform_path.h"
#include "client/context/chip/z_fill_pass.h"
#include "client/dispatch/entry_points.h"
#include "client/dispatch/gl_routines.h"

namespace {

constexpr GLuint indices[] = {0, 1, 2, 2, 1, 0};

struct Case {
  const char* name;
  GLint size;  // components of a position: 2 are fetched by the chip, 3 are sent inline
  void (*draw)();
};
const Case cases[] = {
    {"arrays in the command buffer", 3, [] { __glim_TavikTCLDrawArrays(GL_TRIANGLES, 0, 3); }},
    {"arrays as streams", 2, [] { __glim_TavikTCLDrawArrays(GL_TRIANGLES, 0, 3); }},
    {"elements in the command buffer", 3,
     [] { __glim_TavikTCLDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_INT, indices); }},
    {"elements as streams", 2, [] { __glim_TavikTCLDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_INT, indices); }},
    {"separate indices, the second draw continues the first", 3,
     [] {
       for (int i = 0; i < 2; ++i) __glim_TavikDrawElementsTNX(GL_TRIANGLES, 3, indices, nullptr, nullptr);
     }},
};

// The pre-pass is skipped if the buffer has a draw that is not recorded.
TEST(DrawWriter, RecordsEachDrawForTheDepthPrePass) {
  constexpr GLfloat positions[9] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    DrawingContext context;
    ChipContext& chip = context->chipContext;
    std::vector<std::uint32_t> memory(4096);
    VertexBuffer& vertices = chip.commands.vertices;
    vertices.begin = vertices.write = memory.data();
    vertices.end = memory.data() + memory.size();
    vertices.size = 4 * 4096;
    glVertexPointer(test.size, GL_FLOAT, 0, positions);
    glEnableClientState(GL_VERTEX_ARRAY);
    __TavikTCLPickVertexArrayProcs(context.get());
    chip.path.vertexFeed = test.size == 2 ? FEED_STREAMS : FEED_INLINE;
    context->dirty.validateNeeded = 0;
    chip.shadow[REG_DEPTH_CONTROL] = DEPTH_WRITE_ENABLE;
    chip.zFill.batching = true;
    chip.zFill.cost = 1;
    test.draw();
    EXPECT_TRUE(__TavikWillDoZFillPass(context.get()));
    EXPECT_EQ(chip.zFill.depthDraws, 1u);
  }
}

// Constant streams are copied from the current attributes, whose newest values may still be in packets.
TEST(DrawWriter, UpdatesTheAttributesThatFetchedVerticesRead) {
  DrawingContext context;
  CurrentAttributes& current = context->attribs.current;
  std::uint32_t packet[] = {registerHeader(0x2460, 4), 0x3F800000, 0, 0, 0x3F800000};
  const auto draw = [&](VertexFeed feed) {
    current.color[0] = 0;
    current.lastColorPacket = packet;
    DrawWriter(context.get(), feed, 4);
    return current.color[0];
  };
  EXPECT_EQ(draw(FEED_INLINE), 0) << "reading packets back is slow, and nothing needs them";
  EXPECT_EQ(draw(FEED_STREAMS), 1);
}

}  // namespace
