// Vertex fetch of recorded vertices: one stream for each input of the vertex program.
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/timmo/routines.h"
#include "client/context/timmo/timmo_hooks.h"
#include "client/state/stages.h"

// Inputs of the current vertex program. Only the four most common ones can be recorded, in this order.
TimmoInputs timmoInputs(const ContextRecord* ctx) {
  constexpr struct {
    StreamAttribute attribute;
    TimmoInput kind;
  } known[] = {{STREAM_POSITION, TIMMO_INPUT_POSITION},
               {STREAM_NORMAL, TIMMO_INPUT_NORMAL},
               {STREAM_COLOR, TIMMO_INPUT_COLOR},
               {STREAM_TEX_COORDS, TIMMO_INPUT_COORDINATES}};
  TimmoInputs inputs{};
  if (vertexStageProgrammed(ctx)) return inputs;
  std::int32_t used = 0;
  for (const std::int32_t input : ctx->chipContext.streams.arrayStreamOf) used += input >= 0;
  for (const auto& row : known) {
    const std::int32_t input = ctx->chipContext.streams.arrayStreamOf[row.attribute];
    if (input < 0) continue;
    if (input != static_cast<std::int32_t>(inputs.count)) return {};
    inputs.kinds[inputs.count++] = row.kind;
  }
  return inputs.count == static_cast<std::uint32_t>(used) && inputs.kinds[0] == TIMMO_INPUT_POSITION ? inputs
                                                                                                     : TimmoInputs{};
}

void noteTimmoInputs(ContextRecord* ctx) {
  if (!ctx->timmo) return;
  constexpr std::uint32_t signature[] = {1, 4, 2, 8};  // by kind
  TimmoState& timmo = *ctx->timmo;
  timmo.inputs = timmoInputs(ctx);
  timmo.inputSignature = 0;
  for (std::uint32_t i = 0; i < timmo.inputs.count; i++) timmo.inputSignature |= signature[timmo.inputs.kinds[i]];
}

std::uint32_t* writeTimmoStreams(std::uint32_t* out, TimmoStreams& streams, std::uint32_t count) {
  const std::uint32_t words = (count + 1) / 2;
  streams.control[(count - 1) / 2] |= lastStreamBit(count - 1);
  out = writeRegisters(out, REG_STREAM_CONTROL, streams.control, words);
  out = writeRegisters(out, REG_STREAM_SWIZZLE, streams.extension, words);
  *out++ = registerHeader(REG_STREAMS, 1 + count + words);
  *out++ = 0xFFFF0000 | count;
  for (std::uint32_t i = 0; i < count; i++) {
    if (i % 2 == 0) *out++ = streams.sizes[i / 2];
    *out++ = streams.addresses[i];
  }
  return out;
}

// The stream has floats or, with one component, a dword of four bytes.
extern "C" void __TavikTCLSetStreamControlTIMMO(std::uint32_t* control, std::uint32_t* extension, std::uint32_t stream,
                                                std::uint32_t components, int normalise, const std::uint32_t* route) {
  constexpr std::uint32_t zero = 4, one = 5;
  const std::uint32_t format = components == 1 ? STREAM_OF_BYTES : (components - 1) | STREAM_SIGNED;
  const std::uint32_t z = components == 2 ? zero : 2, w = components == 2 || components == 3 ? one : 3;
  const std::uint32_t words[] = {format | (route[stream] & 31) << 8 | (normalise ? STREAM_NORMALIZED : 0),
                                 1 << 3 | z << 6 | w << 9 | SWIZZLE_WRITES_ALL};
  std::uint32_t* const lists[] = {control, extension};
  for (int i = 0; i < 2; i++) {
    std::uint32_t& pair = lists[i][stream / 2];
    pair = stream % 2 ? (pair & 0xFFFF) | words[i] << 16 : words[i];
  }
}
