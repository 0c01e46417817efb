// Reorders a program so that it needs fewer levels (texture indirections). Each level runs its texture instructions
// first and its ALU pairs after them, so a program that alternates between computing a coordinate and sampling uses one
// level for each sample, even if the samples are independent.
#include <algorithm>
#include <span>
#include <vector>

#include "client/context/shaders/neutral.h"
#include "client/shaders/fragment/compile/pair_reads.h"

namespace {

// Position in the new order: 2 * level for texture instructions, 2 * level + 1 for ALU pairs.
using Time = int;
constexpr Time beforeAll = -1;

struct Channel {
  Time written = beforeAll, read = beforeAll;
};

class Schedule {
 public:
  explicit Schedule(std::size_t registers) : channels_(registers * 4) {}

  Time place(const NeutralTexture& tex) {
    // A texture instruction cannot read results of its own level.
    Time time = 0;
    each(tex.texCoord, 15 & ~tex.texNoWrite, [&](Channel& c) { time = std::max(time, c.written + 1); });
    if (tex.texOp != NEUTRAL_TEX_KILL)
      each(tex.texDst, 15, [&](Channel& c) { time = std::max({time, c.written, c.read}); });
    time += time & 1;
    each(tex.texCoord, 15, [&](Channel& c) { c.read = std::max(c.read, time); });
    if (tex.texOp != NEUTRAL_TEX_KILL) each(tex.texDst, 15, [&](Channel& c) { c.written = time; });
    return time;
  }

  Time place(const NeutralAlu& pair) {
    Time time = 1;
    const PairReads reads(pair);
    const auto eachRead = [&](auto action) {
      for (unsigned i = 0; i < 3; ++i) {
        each(pair.rgbSrc[i], reads.rgb[i], action);
        each(pair.alphaSrc[i], reads.alpha[i], action);
      }
    };
    const auto eachWrite = [&](auto action) {
      each(pair.rgbDst, pair.rgbWriteMask, action);
      each(pair.alphaDst, pair.alphaWrite ? 8 : 0, action);
    };
    eachRead([&](Channel& c) { time = std::max(time, c.written); });
    eachWrite([&](Channel& c) { time = std::max({time, c.written, c.read}); });
    time |= 1;
    eachRead([&](Channel& c) { c.read = std::max(c.read, time); });
    eachWrite([&](Channel& c) { c.written = time; });
    return time;
  }

 private:
  template <class Action>
  void each(std::uint16_t reg, std::uint8_t mask, Action action) {
    if (isNeutralConstant(reg)) return;
    for (unsigned i = 0; i < 4; ++i)
      if (mask >> i & 1) action(channels_[reg * 4u + i]);
  }

  std::vector<Channel> channels_;
};

}  // namespace

void reduceIndirections(NeutralInstruction* program) {
  tavikPSOptRenameRegsNeutral(program, false);  // reused registers would restrict the order
  tavikPSOptUpdateStats(program);
  struct Placed {
    Time time;
    NeutralInstruction instruction;
  };
  std::vector<Placed> placed;
  Schedule schedule(program->header.maxTemp + 1u);
  for (const NeutralInstruction& slot : std::span(program + 1, program->header.count)) {
    const Time time = slot.kind == NEUTRAL_INPUT     ? beforeAll
                      : slot.kind == NEUTRAL_TEXTURE ? schedule.place(slot.tex)
                                                     : schedule.place(slot.alu);
    placed.push_back({time, slot});
  }
  std::ranges::stable_sort(placed, {}, &Placed::time);
  std::ranges::transform(placed, program + 1, &Placed::instruction);
  program->header.statsValid = 0;
}
