// Programs the vertex fetcher: one entry for each stream, two entries in a register.
#include "client/context/chip/stream_control.h"

#include <algorithm>
#include <bit>

#include "client/chip/arrays/vertex_layout.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/shaders/program_inputs.h"

namespace {

constexpr std::uint32_t floatsOf(int count) { return static_cast<std::uint32_t>(count - 1); }

constexpr std::uint16_t sources(std::uint32_t swizzle) { return swizzle & ~SWIZZLE_WRITES_ALL; }
// By number of components. Missing ones are not read: in a buffer object, a single short or byte is followed by other
// data.
constexpr std::uint16_t swizzleBySize[5] = {sources(SWIZZLE_X001), sources(SWIZZLE_X001), sources(SWIZZLE_XY01),
                                            sources(SWIZZLE_XYZ1), sources(SWIZZLE_XYZW)};

struct StreamFormat {
  std::uint8_t type, dwords;
  bool isSigned;
};

StreamFormat formatOf(GLenum type, int size) {
  if (size < 1 || size > 4) return {};
  const auto dwords = static_cast<std::uint8_t>(size);
  switch (type) {
    case GL_BYTE:
    case GL_UNSIGNED_BYTE:
      return {STREAM_OF_BYTES, 1, type == GL_BYTE};
    case GL_SHORT:
    case GL_UNSIGNED_SHORT:
      return {static_cast<std::uint8_t>(size < 3 ? 6 : 7), static_cast<std::uint8_t>(size < 3 ? 1 : 2),
              type == GL_SHORT};
    case GL_INT:
    case GL_UNSIGNED_INT:
    case GL_FLOAT:
    case GL_DOUBLE:
      return {static_cast<std::uint8_t>(size - 1), dwords, true};
    default:
      return {};
  }
}

void putHalf(RegisterShadow& shadow, std::uint32_t row, int stream, std::uint32_t value) {
  const std::uint32_t shift = stream & 1 ? 16 : 0;
  shadow.change(row + 4 * (static_cast<std::uint32_t>(stream) / 2), 0xFFFFu << shift, value << shift);
}

}  // namespace

StreamEntry streamEntry(std::uint32_t input, GLenum type, int size, bool normalised) {
  const StreamFormat format = formatOf(type, size);
  return {static_cast<std::uint16_t>(input << 8 | format.type | (format.isSigned ? STREAM_SIGNED : 0) |
                                     (normalised ? STREAM_NORMALIZED : 0)),
          static_cast<std::uint16_t>(swizzleBySize[size < 0 || size > 4 ? 0 : size] |
                                     (input == unusedInput ? 0 : SWIZZLE_WRITES_ALL)),
          format.dwords};
}

extern "C" {

int __TavikVarrayAddPSC(ContextRecord* ctx, int attribute, GLenum type, int size, int normalise) {
  StreamControlList& streams = ctx->chipContext.streams;
  if (streams.arrayCount >= maxStreams) return 0;
  const StreamEntry entry = streamEntry(streams.inputOf[attribute], type, size, normalise != 0);
  streams.arrayControl[streams.arrayCount] = entry.control;
  streams.arraySwizzle[streams.arrayCount] = entry.swizzle;
  streams.arrayCount++;
  return static_cast<int>(entry.dwords);
}

int __TavikVarraySetLastPSC(ContextRecord* ctx) {
  StreamControlList& streams = ctx->chipContext.streams;
  if (!streams.arrayCount) return 0;
  const std::uint32_t last = streams.arrayCount - 1;
  streams.arrayControl[last] |= LAST_STREAM;
  return static_cast<int>(last / 2);
}

int __TavikSetPscReg(ContextRecord* ctx, int stream, int dataType, int skip, int attribute, int isSigned, int normalise,
                     int last) {
  const std::uint32_t input = ctx->chipContext.streams.inputOf[attribute];
  const std::uint32_t format = static_cast<std::uint32_t>(dataType | skip << 4) & 0xFF;
  const std::uint32_t control = format | input << 8 | (isSigned ? STREAM_SIGNED : 0) |
                                (normalise ? STREAM_NORMALIZED : 0) | (last ? LAST_STREAM : 0);
  RegisterShadow& shadow = ctx->chipContext.shadow;
  putHalf(shadow, REG_STREAM_CONTROL, stream, control);
  const bool used = input != unusedInput;
  putHalf(shadow, REG_STREAM_SWIZZLE, stream, used ? swizzleBySize[4] | SWIZZLE_WRITES_ALL : 0);
  return used ? 240 : 0;
}

void __TavikTCLSetStreamControlEntry(std::uint16_t* control, std::uint16_t* swizzle, int i, std::uint32_t input,
                                     int size, std::uint32_t mask, int normalise) {
  control[i] = static_cast<std::uint16_t>(floatsOf(size) | (input & 31) << 8 | (normalise ? STREAM_NORMALIZED : 0));
  swizzle[i] =
      static_cast<std::uint16_t>(swizzleBySize[std::clamp(size, 0, 4)] | (input == unusedInput ? 0 : mask << 12));
}

// The streams of the immediate mode are the vertex engine's input latches, in their order.
void __TavikValidateProgStreamControl(ContextRecord* ctx) {
  static constexpr std::int8_t attributeOf[vertexInputCount] = {
      STREAM_POSITION,         STREAM_NORMAL,           STREAM_COLOR,          STREAM_LIGHT_COLORS,
      STREAM_LIGHT_COLORS + 1, STREAM_LIGHT_COLORS + 2, STREAM_BACK_COLORS,    STREAM_BACK_COLORS + 1,
      STREAM_BACK_COLORS + 2,  STREAM_BACK_COLORS + 3,  STREAM_TEX_COORDS,     STREAM_TEX_COORDS + 1,
      STREAM_TEX_COORDS + 2,   STREAM_TEX_COORDS + 3,   STREAM_TEX_COORDS + 4, STREAM_TEX_COORDS + 5,
      STREAM_TEX_COORDS + 6,   STREAM_TEX_COORDS + 7,   STREAM_LIGHT_EXTRA,    STREAM_WEIGHTS,
      STREAM_WEIGHTS + 1,      STREAM_WEIGHTS + 2};
  ChipContext& chip = ctx->chipContext;
  StreamControlList& streams = chip.streams;
  const VertexLayout layout = vertexLayout(ctx);
  std::ranges::fill(streams.streamOf, -1);
  int count = 0;
  for (std::uint32_t left = layout.latched; left && count < maxStreams; left &= left - 1) {
    const int input = std::countr_zero(left);
    int attribute = attributeOf[input];
    if (attribute == STREAM_LIGHT_EXTRA && layout.arrays & INPUT_FOG)
      streams.streamOf[STREAM_FOG_FLAG] = count, attribute = STREAM_FOG_COORD;
    streams.streamOf[attribute] = count;
    __TavikSetPscReg(ctx, count, floatsOf(4), 0, count, 0, 0, 0);
    count++;
  }
  const std::uint32_t last = static_cast<std::uint32_t>(count - 1);
  chip.shadow[REG_STREAM_CONTROL + 4 * (last / 2)] |= lastStreamBit(last);
  streams.immediateCount = static_cast<std::uint32_t>(count);
  chip.shadow[REG_VERTEX_SIZE] = latchedDwords(streams.immediateCount);
  chip.path.inlineStreamsPending = true;
}

void __TavikPSCWrite(ContextRecord* ctx) {
  const StreamControlList& streams = ctx->chipContext.streams;
  const std::uint32_t words = (streams.count + 1) / 2;
  if (!words || !streams.control) return;
  PacketWriter out(ctx, 2 * words + 2);
  if (!out) return;
  for (const auto& [address, list] :
       {std::pair{REG_STREAM_CONTROL, streams.control}, {REG_STREAM_SWIZZLE, streams.swizzle}}) {
    out.word(registerHeader(address, words));
    for (std::uint32_t i = 0; i < words; i++)
      out.word(list[2 * i] | (2 * i + 1 < streams.count ? static_cast<std::uint32_t>(list[2 * i + 1]) << 16 : 0));
  }
}

// Sets how many vertices the engine processes at once, by the vectors that the program reads, writes and keeps.
void __TavikTCLConfigureVAP_CNTL(ContextRecord* ctx, std::uint32_t inputs, std::uint32_t outputs,
                                 std::uint32_t temporaries) {
  ChipContext& chip = ctx->chipContext;
  const bool quisk = chip.flags & CHIP_QUISK;
  const std::uint32_t slots = quisk ? 128 : 72, limit = quisk ? 6 : 5;
  const auto fitting = [slots](std::uint32_t vectors) { return vectors ? slots / vectors : slots; };
  const std::uint32_t maximum = chip.flags & CHIP_SELVO ? 8 : 10;
  const std::uint32_t batch = std::min(std::min<std::uint32_t>(fitting(inputs), fitting(outputs)), maximum);
  const std::uint32_t second = temporaries ? std::min(fitting(temporaries), limit) : limit;
  if (chip.shadow.change(REG_VAP_CONTROL, VAP_BATCH | VAP_BATCH_LIMIT, batch | packField(VAP_BATCH_LIMIT, second)))
    chip.vertexControlDirty = true;
  if (!chip.vertexControlDirty) return;
  PacketWriter out(ctx, 4);
  if (!out) return;
  out.reg(REG_VAP_WAIT, 0).reg(REG_VAP_CONTROL, chip.shadow[REG_VAP_CONTROL]);
  chip.vertexControlDirty = false;
}
}

extern "C" void __TavikUpdateVertexFormat(ContextRecord* ctx) {
  if (ctx->chipContext.passThrough)
    (ctx->options.hardwareTransform ? __TavikTCLSetupPassthroughMode : __TavikSetupVAPPassthroughMode)(ctx);
  ctx->chipContext.shadow.hwDirty |= HW_VERTEX_FORMAT;
}
