// Sends buffered vertices inline, as register writes: the whole primitive at once, and of each vertex only what the
// current state reads.
#include <array>
#include <utility>

#include "client/chip/buffered/buffered_vertices.h"
#include "client/chip/draw_writer.h"
#include "client/chip/immediate/entries.h"
#include "client/context/chip/primitives.h"

using namespace immediate;

namespace {

struct Packet {
  std::uint32_t header;
  std::uint16_t words, array, from = 0;
};

struct Packets {
  std::array<Packet, 20> list{};
  std::size_t count = 0;
  std::uint32_t dwords = 0;  // per vertex

  constexpr void add(std::uint32_t address, int array, std::uint32_t words, std::uint32_t from = 0) {
    list[count++] = {registerHeader(address, words), static_cast<std::uint16_t>(words),
                     static_cast<std::uint16_t>(array), static_cast<std::uint16_t>(from)};
    dwords += 1 + words;
  }
};

// Bits 0 and 1 of a row select none, one, two or all coordinate sets, bits 2 and 3 are SentColors. Bit 4 adds weights
// and fog coordinates. Vertex programs have a row of their own.
constexpr Packets packetsOf(int row) {
  Packets sent;
  const bool program = row == programRow, more = !program && row >= 16;
  const int colors = program ? int{SENDS_BOTH_COLORS_AND_NORMAL} : row / 4 % 4;
  const bool color = colors != SENDS_NORMAL, secondary = colors == SENDS_BOTH_COLORS_AND_NORMAL,
             normal = colors != SENDS_COLOR;
  const auto addNormals = [&] {
    if (normal) sent.add(REG_NORMAL, BUFFERED_NORMAL, 3);
  };
  const auto addStreams = [&] {
    if (normal && secondary) sent.add(REG_STREAM_NORMAL, BUFFERED_STREAM_NORMAL, 3);
    sent.add(REG_STREAM_POSITION, BUFFERED_STREAM_POSITION, 4);
    if (normal && !secondary) sent.add(REG_STREAM_NORMAL, BUFFERED_STREAM_NORMAL, 3);
  };
  if (more)
    for (std::uint32_t i = 0; i < 4; ++i) sent.add(REG_WEIGHT + 4 * i, BUFFERED_WEIGHTS, 1, i);
  if (more && !secondary) addStreams();
  if (!program) addNormals();
  if (more && secondary) addStreams();
  if (color) sent.add(REG_COLOR, BUFFERED_COLOR, 4);
  if (secondary) sent.add(REG_SECONDARY_COLOR, BUFFERED_SECONDARY, 3);
  if (program) addNormals();
  constexpr std::uint32_t sets[] = {0, 1, 2, maxTextureCoords};
  for (std::uint32_t set = 0; set < (program ? maxTextureCoords : sets[row % 4]); ++set)
    sent.add(REG_TEX_COORD + 16 * set, BUFFERED_TEX_COORD + static_cast<int>(set), 4);
  if (more || program) sent.add(REG_FOG_COORD, BUFFERED_FOG_COORD, 1);
  sent.add(REG_POSITION, BUFFERED_POSITION, 4);  // completes the vertex
  return sent;
}

constexpr std::uint32_t extraDwords = 33 + 3 + 2;

std::uint32_t* writeExtras(std::uint32_t* out, const TCLVertexCache& cache, std::uint32_t vertex) {
  if (cache.extras & EXTRA_MATERIAL) {
    *out++ = registerHeader(REG_MATERIAL, 32);
    for (int i = 0; i < 8; ++i, out += 4) std::memcpy(out, cache.arrays[BUFFERED_MATERIAL + i] + 4 * vertex, 16);
    *out++ = registerHeader(REG_SHININESS, 2);
    for (int i = 0; i < 2; ++i) std::memcpy(out++, cache.arrays[BUFFERED_SHININESS + i] + vertex, 4);
  }
  if (cache.extras & EXTRA_EDGE) out = writeRegister(out, REG_EDGE_FLAG, cache.arrays[BUFFERED_EDGE][vertex] != 0);
  return out;
}

// Consecutive triangles of one glBegin are merged into one primitive.
bool continuesPrevious(const ContextRecord* ctx) {
  const TCLVertexCache& cache = *ctx->chipContext.buffered;
  return cache.primitive == GL_TRIANGLES && cache.runEnd && cache.runEnd == ctx->chipContext.commands.write;
}

template <int row>
void emit(ContextRecord* ctx) {
  static constexpr Packets sent = packetsOf(row);
  ChipContext& chip = ctx->chipContext;
  TCLVertexCache& cache = *chip.buffered;
  const std::uint32_t perVertex = sent.dwords + (cache.extras ? extraDwords : 0), closing = closingDwords(ctx),
                      frame = 2 + closing;
  std::uint32_t maximum = cache.count;  // vertices that fit into an empty command buffer
  for (std::uint32_t done = 0; done < cache.count;) {
    const std::uint32_t part = std::min(cache.count - done, maximum);
    const std::uint32_t* const run = continuesPrevious(ctx) ? cache.runEnd : nullptr;
    DrawWriter draw(ctx, FEED_INLINE, part * perVertex + frame);
    if (!draw) {
      // Only triangle lists get that long, and they may be split.
      const std::size_t room = chip.commands.roomLeft();
      maximum = room > frame ? static_cast<std::uint32_t>(room - frame) / perVertex / 3 * 3 : 0;
      if (!maximum || cache.primitive != GL_TRIANGLES) return;
      continue;
    }
    std::uint32_t* out = draw.position();
    if (out == run) {
      draw.continueLast();
      out -= closing;
    } else {
      out = writeRegister(out, REG_PRIMITIVE, __TavikTCLprimToHwTable[cache.primitive]);
    }
    for (std::uint32_t i = done; i < done + part; ++i) {
      const std::uint32_t vertex = cache.order[i];
      if (cache.extras) [[unlikely]]
        out = writeExtras(out, cache, vertex);
      [&]<std::size_t... packet>(std::index_sequence<packet...>) {
        ((*out = sent.list[packet].header,
          std::memcpy(out + 1,
                      cache.arrays[sent.list[packet].array] + vertex * elementFloats(sent.list[packet].array) +
                          sent.list[packet].from,
                      4 * sent.list[packet].words),
          out += 1 + sent.list[packet].words),
         ...);
      }
      (std::make_index_sequence<sent.count>{});
    }
    draw.at(closePrimitive(ctx, out));
    cache.runEnd = draw.position();
    done += part;
  }
}

}  // namespace

#define COORDINATES(ROW, number, name, end) \
  ROW(number, name##end)                    \
  ROW(number + 1, name##T0##end)            \
  ROW(number + 2, name##T0T1##end)          \
  ROW(number + 3, name##MT##end)
#define ROWS(ROW)                            \
  COORDINATES(ROW, 0, VcacheP0C0, )          \
  COORDINATES(ROW, 4, VcacheP0N0C0C1, )      \
  COORDINATES(ROW, 8, VcacheP0N0, )          \
  COORDINATES(ROW, 12, VcacheP0N0C0, )       \
  COORDINATES(ROW, 16, VcacheP0VBWC0, F)     \
  COORDINATES(ROW, 20, VcacheP0VBWN0C0C1, F) \
  COORDINATES(ROW, 24, VcacheP0VBWN0, F)     \
  COORDINATES(ROW, 28, VcacheP0VBWN0C0, F)   \
  ROW(programRow, VcacheGLSL)

extern "C" {
#define ROW(number, name) \
  void __TavikEndPrim##name(ContextRecord* ctx) { emit<number>(ctx); }
ROWS(ROW)
#undef ROW

#define TEN(routine) {routine, routine, routine, routine, routine, routine, routine, routine, routine, routine},
#define ROW(number, name) TEN(__TavikEndPrim##name)
const ContextProc TavikVcacheEndPrimTable[33][10] = {ROWS(ROW)};
#undef ROW
}
