#include "client/context/chip/packets.h"

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/context/state/errors.h"

std::uint32_t* makeRoom(ContextRecord* ctx, std::uint32_t dwords) {
  CommandBuffer& commands = ctx->chipContext.commands;
  // Submission itself emits the state that a new buffer starts with. If that ran out of space, submitting again would
  // recurse without end.
  if (commands.roomLeft() < dwords && commands.buffer && !commands.loadingContext) __glZOXSubmitBM(ctx);
  if (commands.roomLeft() >= dwords) return commands.write;
  __glSetError(GL_OUT_OF_MEMORY);
  return nullptr;
}

std::uint32_t* announce(ContextRecord* ctx, std::uint32_t* out, PacketHookCode code, std::uint32_t value,
                        std::uint32_t argument0, std::uint32_t argument1, std::uint32_t argument2) {
  const GLDrawable* drawable = ctx->entry.draw;
  if (!drawable || !drawable->chip.hooks.packetHook) return out;
  CommandBuffer& commands = ctx->chipContext.commands;
  PacketHookCall call{value, commands.begin, commands.hookCookie, code, {argument0, argument1, argument2}};
  std::uint32_t* end = drawable->chip.hooks.packetHook(out, &call);
  assert(end >= out && end <= out + packetHookRoom);
  commands.hookCookie = call.cookie;
  return end;
}

extern "C" {

void __TavikWriteZeroRegisters(ContextRecord* ctx, std::uint32_t header, std::uint32_t count) {
  PacketWriter out(ctx, count + 1);
  if (!out) return;
  out.word(header | (count - 1) << 16);
  while (count--) out.word(0);
}

// Submitting in the middle of a primitive would leave it open on the chip. Its opening packet is replaced by a NOP; the
// vertices after it are then register writes without effect.
void __TavikTCLCheckIfInBegin(ContextRecord* ctx) {
  CommandBuffer& commands = ctx->chipContext.commands;
  if (ctx->path.softwareTransform || !ctx->dirty.inBeginEnd || !commands.primitive) return;
  commands.primitive[-1] = packetNop;
  commands.primitive = nullptr;
  ctx->dirty.inBeginEnd = 0;
}
}
