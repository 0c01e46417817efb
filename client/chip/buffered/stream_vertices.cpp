// Sends buffered vertices as streams, which the chip fetches.
#include "client/chip/arrays/stream_packets.h"
#include "client/chip/buffered/buffered_vertices.h"
#include "client/chip/draw_writer.h"
#include "client/context/chip/primitives.h"
#include "client/context/chip/register_fields.h"

namespace {

struct BufferedStream {
  const float* data;
  std::uint32_t floats, count;  // count: 1 for a value that all vertices share, else one for each
};

// The buffered array for a client array's attribute; -1: none, all vertices have the current value.
int bufferedArrayOf(int array) {
  if (array >= ARRAY_TEX_COORD && array < ARRAY_TEX_COORD + maxTextureCoords)
    return BUFFERED_TEX_COORD + array - ARRAY_TEX_COORD;
  switch (array) {
    case ARRAY_VERTEX:
      return BUFFERED_POSITION;
    case ARRAY_VERTEX + 1:
      return BUFFERED_STREAM_POSITION;
    case ARRAY_NORMAL:
      return BUFFERED_NORMAL;
    case ARRAY_NORMAL + 1:
      return BUFFERED_STREAM_NORMAL;
    case ARRAY_COLOR:
      return BUFFERED_COLOR;
    case ARRAY_SECONDARY_COLOR:
      return BUFFERED_SECONDARY;
    case ARRAY_WEIGHT:
      return BUFFERED_WEIGHTS;
    case ARRAY_FOG_COORD:
      return BUFFERED_FOG_COORD;
    default:
      return -1;
  }
}

BufferedStream streamOf(const ContextRecord* ctx, const VertexStream& stream) {
  const TCLVertexCache& cache = *ctx->chipContext.buffered;
  const int array = bufferedArrayOf(static_cast<int>(stream.array - ctx->vertex.arrays.arrays));
  if (array < 0) return {stream.current, stream.currentSize, 1};
  return {cache.arrays[array], stream.currentSize, cache.count};
}

std::uint32_t* copyElements(std::uint32_t* out, const BufferedStream& from, std::uint32_t step) {
  for (std::uint32_t i = 0; i < from.count; ++i, out += from.floats)
    std::memcpy(out, from.data + i * step, 4 * std::size_t{from.floats});
  return out;
}

}  // namespace

extern "C" {

void __TavikEndPrimMeshNative(ContextRecord* ctx) {
  const AosStreamState& state = ctx->chipContext.arrays;
  TCLVertexCache& cache = *ctx->chipContext.buffered;
  cache.streamDwords = 0;
  for (const VertexStream& stream : std::span(state.streams, state.count)) {
    const BufferedStream from = streamOf(ctx, stream);
    cache.streamDwords += from.floats * from.count;
  }
}

void __TavikTCLProcessNativePrimitive(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  const AosStreamState& state = chip.arrays;
  const TCLVertexCache& cache = *chip.buffered;
  if (!state.count) return;
  std::uint16_t control[maxStreams + 1], swizzle[maxStreams + 1];
  for (std::uint32_t i = 0; i < state.count; ++i) {
    const auto size = static_cast<int>(state.streams[i].currentSize);
    const std::uint32_t input = chip.streams.arrayControl[i] >> 8 & 31;
    __TavikTCLSetStreamControlEntry(control, swizzle, static_cast<int>(i), input, size, 15, 0);
    // A single component is not always read as x.
    if (size == 1) swizzle[i] = chip.streams.arraySwizzle[i];
  }
  control[state.count - 1] |= LAST_STREAM;
  const OwnStreamControl streams(ctx, control, swizzle, state.count);
  DrawWriter out(ctx, FEED_STREAMS, blockDwords(state.count) + 8, upTo(cache.streamDwords, 16));
  if (!out) return;
  VertexData data(ctx);
  StreamBlock block;
  for (std::uint32_t i = 0; i < state.count; ++i) {
    const BufferedStream from = streamOf(ctx, state.streams[i]);
    const bool single = from.floats == 1;
    block.set(i, from.floats, from.count == 1 ? 0 : from.floats, data.address());
    data.advance(copyElements(data.write(), from, single ? 1 : 4));
  }
  out.at(__TavikTCLWriteStreamSetup(ctx, out.position(), block.words, blockDwords(state.count), state.count));
  out.startDraw().word(streamHeader(OP_DRAW_STREAMS, 2)).word(0);
  out.word(drawControl(FROM_STREAMS, __TavikTCLprimToHwTable[cache.primitive], cache.count));
}

#define TEN(routine) \
  { routine, routine, routine, routine, routine, routine, routine, routine, routine, routine }
const ContextProc TavikVcacheMeshEndPrimTable[10] = TEN(__TavikEndPrimMeshNative);
const ContextProc TavikVcacheMeshDrawTable[10] = TEN(__TavikTCLProcessNativePrimitive);
}
