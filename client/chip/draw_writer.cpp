#include "client/chip/draw_writer.h"

#include "client/context/context.h"
#include "client/context/state/errors.h"

void DrawWriter::record(ContextRecord* ctx, std::uint32_t* draw, const std::uint32_t* end, bool continued) {
  if (end == draw) return;  // nothing was written
  if (continued)
    ctx->chipContext.zFill.extendLast(end);
  else
    __TavikZFillPassRecordDraw(ctx, draw, static_cast<std::uint32_t>(end - draw));
}

std::uint32_t* DrawWriter::makeDrawRoom(ContextRecord* ctx, std::uint64_t dwords, std::uint32_t vertexDwords) {
  const CommandBuffer& commands = ctx->chipContext.commands;
  if (!commands.buffer) return __glSetError(GL_OUT_OF_MEMORY), nullptr;
  if (vertexDwords) {
    int ok = 0;
    __glZOXTCLGetSpaceImmediate(ctx, static_cast<std::uint32_t>(dwords), vertexDwords, &ok);
    return ok ? commands.write : nullptr;
  }
  __glZOXSubmitBM(ctx);
  return commands.roomLeft() >= dwords ? commands.write : nullptr;
}
