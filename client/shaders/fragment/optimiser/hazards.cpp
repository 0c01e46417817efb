/*
 * Sets the flags for dependencies between neighbouring instructions, in one pass over a program
 * whose first element is the header. An ALU pair is marked if the pair right after it feeds its
 * presubtract units from a channel that the first one writes. A texture instruction begins a new
 * phase if its coordinate is the result of an earlier one in the same phase.
 */
#include <algorithm>
#include <span>
#include <vector>

#include "client/context/shaders/neutral.h"

namespace {

struct Reads {
  std::uint16_t reg;
  std::uint8_t channels;
};

// Registers that the presubtract unit of a pair reads.
unsigned presubReads(const NeutralAlu& pair, Reads (&reads)[4]) {
  // Collects the channels of presubtract results that the arguments of both halves use.
  std::uint8_t channels = 0;
  for (unsigned i = 0; i < 3; ++i) {
    if (const std::uint8_t code = pair.rgbArg[i]; code < std::size(neutralRgbArguments))
      if (const NeutralArgument& a = neutralRgbArguments[code]; a.slot == neutralPresubtract)
        for (const std::uint8_t c : a.channel) channels |= static_cast<std::uint8_t>(1 << c);
    if (const std::uint8_t code = pair.alphaArg[i]; code < std::size(neutralAlphaArguments))
      if (const NeutralArgument& a = neutralAlphaArguments[code]; a.slot == neutralPresubtract)
        channels |= static_cast<std::uint8_t>(1 << a.channel[0]);
  }
  unsigned count = 0;
  const auto add = [&](const std::uint16_t(&source)[3], std::uint8_t operation, std::uint8_t mask) {
    // Bits 0 to 2 belong to the RGB unit and bit 3 to the alpha unit. Two units with up to two
    // sources each fill at most the four entries.
    if (!(channels & mask)) return;
    reads[count++] = {source[0], static_cast<std::uint8_t>(channels & mask)};
    if (presubReadsB(operation)) reads[count++] = {source[1], static_cast<std::uint8_t>(channels & mask)};
  };
  add(pair.rgbSrc, pair.rgbPresub, 7);
  add(pair.alphaSrc, pair.alphaPresub, 8);
  return count;
}

bool writes(const NeutralAlu& pair, const Reads& read) {
  return (pair.rgbDst == read.reg && pair.rgbWriteMask & read.channels) ||
         (pair.alphaDst == read.reg && pair.alphaWrite && read.channels & 8);
}

}  // namespace

void markHazards(NeutralInstruction* program) {
  const std::span<NeutralInstruction> code(program + 1, program->header.count);
  std::vector<std::uint16_t> sampled;  // results of the level's texture instructions so far
  for (std::size_t i = 0; i < code.size(); ++i) {
    if (code[i].isAlu()) {
      // An ALU pair ends the texture level, so later coordinates no longer depend on these
      // results.
      sampled.clear();
      NeutralAlu& pair = code[i].alu;
      pair.hazardAfter = 0;
      if (i + 1 == code.size() || !code[i + 1].isAlu()) continue;
      Reads reads[4];
      const unsigned count = presubReads(code[i + 1].alu, reads);
      pair.hazardAfter = std::any_of(reads, reads + count, [&](const Reads& r) { return writes(pair, r); });
    } else if (code[i].kind == NEUTRAL_TEXTURE && code[i].tex.texOp != NEUTRAL_TEX_NONE) {
      NeutralTexture& tex = code[i].tex;
      if (std::ranges::find(sampled, tex.texCoord) != sampled.end()) tex.beginsPhase = 1;
      // A phase that was already marked starts with an empty list too. The instruction's own
      // result is added afterwards, as it belongs to the new phase.
      if (tex.beginsPhase) sampled.clear();
      if (tex.texOp != NEUTRAL_TEX_KILL) sampled.push_back(tex.texDst);
    }
  }
  program->header.statsValid = 0;
}
