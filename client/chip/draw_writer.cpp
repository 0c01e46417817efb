#include "client/chip/draw_writer.h"

#include "client/context/context.h"
#include "client/context/state/errors.h"

void DrawWriter::recordDraw() {
  const std::uint32_t* const end = position() + following_;
  if (end == draw_) return;  // nothing was written
  if (continued_)
    context()->chipContext.zFill.extendLast(end);
  else
    __TavikZFillPassRecordDraw(context(), draw_, static_cast<std::uint32_t>(end - draw_));
}

std::uint32_t* DrawWriter::makeDrawRoom(ContextRecord* ctx, std::uint64_t dwords, std::uint32_t vertexDwords) {
  const CommandBuffer& commands = ctx->chipContext.commands;
  if (!commands.buffer) return __glSetError(GL_OUT_OF_MEMORY), nullptr;
  int ok = dwords <= UINT32_MAX;
  if (ok && vertexDwords)
    __glZOXTCLGetSpaceImmediate(ctx, static_cast<std::uint32_t>(dwords), vertexDwords, &ok);
  else if (commands.roomLeft() < dwords)
    __glZOXSubmitBM(ctx);
  return ok && commands.roomLeft() >= dwords ? commands.write : nullptr;
}
