#include <algorithm>

#include "client/shaders/fragment/compile/translate.h"

namespace {

constexpr std::uint32_t zeroComponent = 62, oneComponent = 63;  // component codes of Quisk's routing
constexpr std::uint32_t selectZero = 4, selectOne = 5;          // and of the other chips'

std::uint32_t controlWord(std::uint32_t s, std::uint32_t t, std::uint32_t r, std::uint32_t q) {
  return s << 13 | t << 16 | r << 19 | q << 22;
}
std::uint32_t quiskWord(std::uint32_t s, std::uint32_t t, std::uint32_t r, std::uint32_t q) {
  return s | t << 6 | r << 12 | q << 18;
}

}  // namespace

std::uint32_t __TavikFPCompileProgramInputNeutral(FSTranslateState& work, std::uint8_t sets, bool secondaryColour) {
  OutputLayoutBlock& output = *work.output;
  std::uint32_t next = 1;
  const auto appendSet = [&](std::uint32_t set, std::uint16_t to, bool used) {
    NeutralInstruction& slot = work.program[next++] = {};
    slot.input = {.kind = NEUTRAL_INPUT};
    if (!used) return;
    slot.input.routeTexEnable = 1;
    slot.input.routeTexDest = to;
    slot.input.routeTexSet = static_cast<std::uint8_t>(set);
  };
  for (std::uint32_t i = 0; i < interpolatorCount; ++i) {
    const bool used = sets >> i & 1;
    appendSet(i, static_cast<std::uint16_t>(FS_REG_SETS + i), used);
    if (used) output.controlWords[i] = controlWord(0, 1, 2, 3);
    output.quiskRouting[i] = used ? quiskWord(4 * i, 4 * i + 1, 4 * i + 2, 4 * i + 3) : 0;
  }
  if (work.stippled) {
    const std::uint32_t set = work.stippleSampler % interpolatorCount;
    const bool flat = output.stippleComponents == 2;
    appendSet(set, work.stippleRegister, true);
    output.controlWords[set] = controlWord(0, 1, flat ? selectZero : 2, selectOne);
    output.quiskRouting[set] = quiskWord(4 * set, 4 * set + 1, flat ? zeroComponent : 4 * set + 2, oneComponent);
  }

  // Colours share slots and control words with the first texture sets.
  for (std::uint8_t i = 0; i < (secondaryColour ? 2 : 1); ++i) {
    NeutralInput& input = work.program[1 + i].input;
    input.routeColorMode = 1;
    input.routeColor = i;
    input.routeColorDest = static_cast<std::uint16_t>(FS_REG_COLOUR + i);
    output.controlWords[i] = (output.controlWords[i] & ~(0x7Fu << 6)) | i << 6;
    output.quiskRouting[i] = (output.quiskRouting[i] & ~(0x7Fu << 24)) | static_cast<std::uint32_t>(i) << 24;
  }
  output.colourCount = secondaryColour ? 2 : 1;
  output.countWord = (output.countWord & ~(15u << 7)) | output.colourCount << 7;
  output.routingLoaded = false;
  output.adjust = {};  // the vertex format does not change this yet
  return next;
}
