#include "client/shaders/fragment/driver_programs/known_shaders.h"

#include <cstddef>
#include <cstring>

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/context/shaders/program_table.h"

namespace {

// Wildcard: matches any byte. No field that is compared can have this value.
constexpr std::uint8_t any = 0xEE;
constexpr std::uint16_t anyRegister = 0xEEEE;

constexpr NeutralInstruction header(const NeutralHeader& fields) {
  NeutralInstruction slot = {};
  slot.header = fields;
  return slot;
}

constexpr NeutralInstruction input(std::uint8_t set, std::uint16_t to) {
  NeutralInstruction slot = {};
  slot.input = {.kind = NEUTRAL_INPUT,
                .routeTexDest = to,
                .routeTexSet = set,
                .routeTexEnable = 1,
                .routeTexDeadMask = any,
                .routeColorDeadMask = 15};
  return slot;
}
constexpr NeutralInstruction firstInput() {
  NeutralInstruction slot = input(0, 0);
  slot.input.routeColorMode = 1;
  slot.input.routeColorDest = 1;
  slot.input.routeTexDeadMask = 8;
  slot.input.routeColorDeadMask = 0;
  return slot;
}

constexpr NeutralInstruction sample(NeutralTexOp operation, std::uint8_t unit, std::uint8_t beginsPhase = 0) {
  NeutralInstruction slot = {};
  slot.tex = {.kind = NEUTRAL_TEXTURE,
              .texDst = anyRegister,
              .texCoord = anyRegister,
              .texUnit = unit,
              .texOp = operation,
              .texNoWrite = any,
              .beginsPhase = beginsPhase};
  return slot;
}
constexpr NeutralInstruction firstSample() {
  NeutralInstruction slot = sample(NEUTRAL_TEX_SAMPLE, 1, 1);
  slot.tex.texDst = 8;
  slot.tex.texCoord = 7;
  slot.tex.texNoWrite = 12;
  return slot;
}
constexpr NeutralInstruction anySample() { return sample(NeutralTexOp{any}, any); }

constexpr NeutralInstruction anyPair() {
  NeutralInstruction slot = {};
  NeutralAlu& p = slot.alu;
  p.kind = NEUTRAL_ALU;
  p.rgbDst = p.alphaDst = anyRegister;
  p.rgbWriteMask = p.rgbOutMask = p.rgbTarget = any;
  p.alphaWrite = p.alphaOut = p.alphaTarget = p.depthOut = any;
  p.rgbPresub = p.rgbOp = p.rgbScale = p.rgbClamp = p.hazardAfter = any;
  p.alphaPresub = p.alphaOp = p.alphaScale = p.alphaClamp = any;
  for (unsigned i = 0; i < 3; ++i) {
    p.rgbSrc[i] = p.alphaSrc[i] = anyRegister;
    p.rgbArg[i] = p.rgbMod[i] = p.alphaArg[i] = p.alphaMod[i] = any;
  }
  return slot;
}
// Colour and alpha of output 0: registers 0 and 1 multiplied.
constexpr NeutralInstruction lastPair() {
  NeutralInstruction slot = anyPair();
  NeutralAlu& p = slot.alu;
  p.rgbOp = NEUTRAL_RGB_MAD;
  p.alphaOp = NEUTRAL_ALPHA_MAD;
  p.rgbOutMask = 7;
  p.alphaOut = 1;
  p.rgbTarget = p.alphaTarget = p.depthOut = 0;
  for (std::uint16_t i = 0; i < 2; ++i) p.rgbSrc[i] = p.alphaSrc[i] = i;
  p.rgbArg[2] = NEUTRAL_RGB_ZERO;
  p.alphaArg[2] = NEUTRAL_ALPHA_ZERO;
  return slot;
}

constexpr NeutralInstruction knownShader[] = {
    header({.capacity = 29,
            .count = 28,
            .statsValid = 1,
            .indirections = 2,
            .inputCount = 7,
            .texCount = 7,
            .aluCount = 14,
            .aluSlots = 14,
            .maxTemp = 8,
            .maxConst = 3,
            .cost = 14}),
    firstInput(),
    input(1, 7),
    input(2, 5),
    input(3, 6),
    input(4, 4),
    input(5, 3),
    input(6, 2),
    firstSample(),
    sample(NEUTRAL_TEX_PROJECTED, 3),
    anySample(),
    anySample(),
    anyPair(),
    anyPair(),
    anyPair(),
    anyPair(),
    anyPair(),
    anyPair(),
    anyPair(),
    anyPair(),
    anyPair(),
    sample(NEUTRAL_TEX_SAMPLE, 6, 1),
    sample(NEUTRAL_TEX_PROJECTED, 2),
    sample(NEUTRAL_TEX_SAMPLE, 5),
    anyPair(),
    anyPair(),
    anyPair(),
    anyPair(),
    lastPair(),
};

// Number of bytes to compare; the rest of the slot belongs to no field.
constexpr std::size_t significantBytes(std::uint32_t kind) {
  return kind == NEUTRAL_HEADER    ? sizeof(NeutralHeader)
         : kind == NEUTRAL_INPUT   ? sizeof(NeutralInput)
         : kind == NEUTRAL_TEXTURE ? offsetof(NeutralTexture, beginsPhase) + 1
                                   : sizeof(NeutralAlu);
}

bool matches(const NeutralInstruction& known, const NeutralInstruction& found) {
  const std::size_t size = significantBytes(known.kind);
  std::uint8_t a[sizeof known], b[sizeof found];
  std::memcpy(a, &known, size);
  std::memcpy(b, &found, size);
  for (std::size_t i = 0; i < size; ++i)
    if (a[i] != any && a[i] != b[i]) return false;
  return true;
}

}  // namespace

int __TavikCompareKnownShader(const NeutralInstruction* program) {
  for (const NeutralInstruction& known : knownShader)  // the header's count comes first
    if (!matches(known, *program++)) return 0;
  return 1;
}

int __TavikDetectKnownShaders(ContextRecord* context, const NeutralInstruction* program) {
  if (!context || !context->entry.draw || !context->entry.draw->options.knownShaders) return 0;
  const ProgramEntry* bound = context->arbPrograms.currentFragment;
  if (!bound || !bound->fragment) return 0;
  bound->fragment->known = __TavikCompareKnownShader(program) != 0;
  return bound->fragment->known;
}
