// Value propagation: operands that read a copy, a known number or a product read its source, number or factors instead,
// and results are written to outputs where they are computed. The clean-up then removes dead code.
#include <algorithm>
#include <cmath>
#include <optional>

#include "client/shaders/fragment/optimiser/depend.h"
#include "client/shaders/fragment/optimiser/passes.h"

namespace {

// Knowledge about one channel of a register. The entries refer to the same channel of the source
// registers, so a fact needs no swizzle. Number uses just `number`, Copy the first entry of each
// array, Product both.
struct Fact {
  enum Kind : std::uint8_t { None, Number, Copy, Product };
  Kind kind;
  std::uint8_t modifiers[2];
  std::uint16_t reg[2];
  std::uint16_t version[2];  // of the channel in those registers; if it has increased, the fact is outdated
  float number;

  // Compares unused fields too, so these must stay zero. A NaN number equals nothing, not even
  // itself, so it cannot become common to several channels.
  bool operator==(const Fact&) const = default;
};

// `version[c]` counts the writes to channel c so far. A fact stores the count of its source at the
// time of learning, so a later write outdates it without a search for its users.
struct Register {
  Fact fact[4];
  std::uint16_t version[4];
};

// Walks the records once, in program order. For each record, visit() first rewrites the operands
// from the facts that hold before it, then learn() stores the facts about its results. Chains
// therefore collapse in one walk: after r1 = r0, the record r2 = r1 is rewritten to r2 = r0 and
// learned as a copy of r0.
class Values {
 public:
  explicit Values(const PassState& state)
      : registers_(reinterpret_cast<Register*>(state.graph->workArea)), constants_(*state.constants) {
    static_assert(sizeof(Register) <= 96);
    // The table lives in the graph's work area, so nothing else may use that while this object is
    // alive. It has one entry per temporary; constants have none and must be kept away from
    // `registers_`.
    std::fill_n(registers_, state.graph->tempCount, Register{});
  }

  // Returns whether the record has changed.
  bool visit(DependRecord& record) {
    bool changed = false;
    if (record.recordKind == DEPEND_TEXTURE) changed = readCopySource(record);
    if (record.recordKind == DEPEND_ALU) {
      // The order matters: after a copy is replaced, its source may turn out to be a number, and
      // an operand that becomes the constant one can make a MAD eligible for readFactors().
      changed |= readCopySources(record);
      changed |= readNumbers(record);
      changed |= readFactors(record);
      if (changed) refreshDepend(record);
    }
    // Also needed for unchanged records and for textures, because their writes must outdate
    // earlier facts.
    learn(record);
    return changed;
  }

 private:
  std::uint16_t version(std::uint16_t reg, unsigned channel) const {
    // Constants are not written by the shader, so their version is fixed, and indexing the table
    // with them would run past its end.
    return reg & neutralConstant ? 0 : registers_[reg].version[channel];
  }
  // What is known about a register's channel, if still valid.
  Fact factOf(std::uint16_t reg, unsigned channel) const {
    if (reg & neutralConstant) {
      const unsigned slot = reg & 0x7FFF;
      if (!constants_.has(slot)) return {};
      return {.kind = Fact::Number, .number = constants_.value[slot][channel]};
    }
    Fact fact = registers_[reg].fact[channel];
    const unsigned used = fact.kind == Fact::Product ? 2 : fact.kind == Fact::Copy ? 1 : 0;
    for (unsigned i = 0; i < used; ++i) {
      // Example: r1 = r0 is learned while r0.x has version 1. After another write to r0.x it has
      // version 2, so r1.x is no longer known to be a copy, while r1.y can still be one.
      if (fact.version[i] != version(fact.reg[i], channel)) return {};
      fact.version[i] = 0;  // or the facts of different channels would never be equal
    }
    return fact;
  }
  // The fact that holds for all of the channels.
  Fact factOfAll(std::uint16_t reg, unsigned channels) const {
    // One differing channel gives None, as a source slot names one register for all channels that
    // are read through it. An empty channel mask gives None as well.
    std::optional<Fact> common;
    for (unsigned c = 0; c < 4; ++c) {
      if (!(channels >> c & 1)) continue;
      const Fact fact = factOf(reg, c);
      if (common && *common != fact) return {};
      common = fact;
    }
    return common.value_or(Fact{});
  }

  bool readCopySource(DependRecord& texture) const {
    std::uint16_t& reg = texture.sourceReg[0];
    if (reg & neutralConstant) return false;
    const Fact fact = factOfAll(reg, texture.half[0].rgbSetReads[0]);
    // Only a plain copy of a temporary will do: a copy with modifiers or from a constant leaves
    // the texture's source as it is.
    if (fact.kind != Fact::Copy || fact.modifiers[0] || fact.reg[0] & neutralConstant) return false;
    reg = fact.reg[0];
    return true;
  }

  bool readCopySources(DependRecord& record) const {
    bool changed = false;
    for (unsigned i = 0; i < 6; ++i) {
      const unsigned reads = slotReads(record, i);
      std::uint16_t& reg = record.sourceReg[i];
      if (!reads || reg & neutralConstant) continue;
      const Fact fact = factOfAll(reg, reads);
      // The fold comes last because it alters operands; once it has succeeded, the register must
      // be replaced too, or the modifiers would apply twice. Unlike for textures, the new source
      // may be a constant.
      if (fact.kind != Fact::Copy || (fact.modifiers[0] && !foldModifiers(record, i, fact.modifiers[0]))) continue;
      reg = fact.reg[0];
      changed = true;
    }
    return changed;
  }

  // Combines the modifiers of a copy with those of the operands that read it.
  static bool foldModifiers(DependRecord& record, unsigned slot, std::uint32_t modifiers) {
    // The presubtract unit reads the slot directly, so there is no operand to carry the modifiers
    // for it.
    if (presubSlotReads(record, slot)) return false;
    const std::uint32_t set = slot < 3 ? OPERAND_RGB_SET : OPERAND_ALPHA_SET;
    const auto reads = [&](std::uint32_t o) { return isRegisterOperand(o) && operandSource(o) == slot % 3 && o & set; };
    // An operand that reads both the RGB and the alpha set has one pair of modifiers for both, but
    // only one of the two slots gets a new register. All operands are checked before the first is
    // altered, so a refusal leaves the record intact.
    for (const DependHalf& half : record.half)
      if (std::ranges::any_of(half.operand, [&](std::uint32_t o) { return reads(o) && (o & OPERAND_SETS) != set; }))
        return false;
    for (DependHalf& half : record.half)
      for (std::uint32_t& o : half.operand)
        if (reads(o) && !(o & OPERAND_ABSOLUTE)) o ^= modifiers << 28;
    return true;
  }

  std::optional<float> numberOf(const DependRecord& record, std::uint32_t o, unsigned component) const {
    float v;
    if (isConstantOperand(o)) {
      // The low two bits count halves: 0 gives 0, 1 gives 0.5 and 2 gives 1.
      v = 0.5f * static_cast<float>(operandChannels(o) & 3);
    } else {
      if (isPresub(o)) return {};
      const unsigned lane = operandLane(o, component);
      // Lane 3 is alpha and comes from slots 3 to 5, the other lanes from slots 0 to 2.
      const Fact fact = factOf(record.sourceReg[operandSource(o) + (lane == 3 ? 3 : 0)], lane);
      if (fact.kind != Fact::Number) return {};
      v = fact.number;
    }
    // Absolute goes before negate, so an operand with both yields -|v|.
    if (o & OPERAND_ABSOLUTE) v = std::fabs(v);
    return o & OPERAND_NEGATE ? -v : v;
  }

  bool readNumbers(DependRecord& record) const {
    bool changed = false;
    for (unsigned h = 0; h < 2; ++h) {
      DependHalf& half = record.half[h];
      // Tied halves need all three RGB components, whatever the write mask says.
      const unsigned wanted = h == ALPHA_HALF ? 1 : halvesAreTied(record) ? 7 : resultChannels(half);
      for (unsigned i = 0; i < 3; ++i) {
        std::uint32_t& o = half.operand[i];
        const unsigned used = h == ALPHA_HALF ? 1 : componentsUsed(half, i, wanted);
        if (isConstantOperand(o) || !used) continue;
        std::optional<float> common;
        bool same = true;
        for (unsigned c = 0; c < 3 && same; ++c) {
          if (!(used >> c & 1)) continue;
          const std::optional<float> v = numberOf(record, o, c);
          same = v && (!common || *common == *v);
          common = v;
        }
        // All used components must be known and equal; -1 stands for failure and matches none of
        // the sizes below. The value already includes the operand's modifiers, so the new operand
        // replaces them: -0.5 becomes OPERAND_HALF with OPERAND_NEGATE, while 0.25 stays in its
        // register.
        const float size = same ? std::fabs(*common) : -1;
        if (size != 0 && size != 0.5f && size != 1) continue;
        o = size == 0 ? OPERAND_ZERO : (size == 1 ? OPERAND_ONE : OPERAND_HALF) | (*common < 0 ? OPERAND_NEGATE : 0u);
        changed = true;
      }
    }
    return changed;
  }

  // r = a b; s = r + c becomes s = a b + c.
  bool readFactors(DependRecord& record) const {
    bool changed = false;
    for (unsigned h = 0; h < 2; ++h) {
      const DependHalf& half = record.half[h];
      if (half.op != DEPEND_MAD || half.operand[1] != OPERAND_ONE) continue;
      // Here the alpha half supplies the fourth term of the dot product, so it is no addition of
      // its own.
      if (h == ALPHA_HALF && record.half[0].op == DEPEND_DP4) continue;
      // With a multiplier of one, operands 0 and 2 are interchangeable addends, and either may be
      // the product. At most one is expanded, as a half has a single multiplication.
      changed |= readFactors(record, h, 0) || readFactors(record, h, 2);
    }
    return changed;
  }
  bool readFactors(DependRecord& record, unsigned h, unsigned index) const {
    const std::uint32_t o = record.half[h].operand[index], addend = record.half[h].operand[2 - index];
    if (!isRegisterOperand(o)) return false;
    Fact fact = {};
    for (unsigned set = 0; set < 2; ++set) {
      const unsigned channels = operandChannels(o) & (set ? 8 : 7);
      if (!channels) continue;
      const Fact found = factOfAll(record.sourceReg[operandSource(o) + 3 * set], channels);
      // An operand that reads RGB and alpha needs the same product in both sets, as each factor
      // gets one slot number for both.
      if (found.kind != Fact::Product || (set && operandChannels(o) & 7 && found != fact)) return false;
      fact = found;
    }
    // Works on a copy, so that a missing slot for the second factor leaves the record untouched.
    // The old factors are cleared first so that they no longer read their slots, and the addend is
    // in place before slots are claimed.
    DependRecord changed = record;
    std::uint32_t* operand = changed.half[h].operand;
    operand[0] = operand[1] = OPERAND_ZERO;
    operand[2] = addend;
    for (unsigned i = 0; i < 2; ++i) {
      const int slot = claimSlot(changed, fact.reg[i], operandChannels(o));
      if (slot < 0) return false;
      std::uint32_t modifiers = static_cast<std::uint32_t>(fact.modifiers[i]) << 28;
      // |a b| = |a| |b|, so both factors become absolute and lose their signs. A negation goes to
      // the first factor only, as two would cancel: for r = -a b, the operand -|r| gives -|a|
      // times |b|.
      if (o & OPERAND_ABSOLUTE) modifiers = OPERAND_ABSOLUTE;
      if (!i) modifiers ^= o & OPERAND_NEGATE;
      operand[i] = (o & ~(OPERAND_SOURCE | OPERAND_MODIFIERS)) | static_cast<std::uint32_t>(slot) | modifiers;
    }
    record = changed;
    return true;
  }

  // ---- Results -----------------------------------------------------------------------------------------------------

  std::optional<float> compute(const DependRecord& record, unsigned h, unsigned component) const {
    const DependHalf& half = record.half[h];
    const auto argument = [&](unsigned i, unsigned c) { return numberOf(record, half.operand[i], c); };
    if (half.op >= DEPEND_DP3 && half.op <= DEPEND_D2A) {
      float sum = 0;
      for (unsigned c = 0; c < 3; ++c) {
        // The third term of D2A is its third operand, multiplied by one.
        const bool last = half.op == DEPEND_D2A && c == 2;
        const auto a = argument(last ? 2 : 0, c), b = last ? std::optional(1.0f) : argument(1, c);
        if (!a || !b) return {};
        sum += *a * *b;
      }
      if (half.op != DEPEND_DP4) return sum;
      const DependHalf& alpha = record.half[ALPHA_HALF];
      const auto a = numberOf(record, alpha.operand[0], 0), b = numberOf(record, alpha.operand[1], 0);
      return a && b ? std::optional(sum + *a * *b) : std::nullopt;
    }
    const auto a = argument(0, component), b = argument(1, component), c = argument(2, component);
    // All three operands must be known, even for operations such as RCP that use just the first.
    if (!a || !b || !c) return {};
    switch (half.op) {
      case DEPEND_MAD:
        return *a * *b + *c;
      case DEPEND_MIN:
        return std::fmin(*a, *b);
      case DEPEND_MAX:
        return std::fmax(*a, *b);
      case DEPEND_CND:
        return *c > 0.5f ? *a : *b;
      case DEPEND_CMP:
        return *c >= 0 ? *a : *b;
      case DEPEND_FRC:
        return *a - std::floor(*a);
      case DEPEND_EX2:
        return std::exp2(*a);
      case DEPEND_LN2:
        // Finite limits instead of infinities, here and for RCP and RSQ: a later multiplication by
        // zero then gives 0 and not NaN.
        return *a <= 0 ? -1e38f : std::log2(*a);
      case DEPEND_RCP:
        return *a == 0 ? 1e38f : 1 / *a;
      case DEPEND_RSQ:
        return *a == 0 ? 1e38f : 1 / std::sqrt(std::fabs(*a));
      default:
        return {};
    }
  }

  Fact resultOf(const DependRecord& record, unsigned h, unsigned channel) const {
    const DependHalf& half = record.half[h];
    const unsigned from = half.op == DEPEND_OTHER_HALF ? h ^ 1 : h;
    // The alpha half has just component 0, and so does a result that passes from one half to the
    // other. Scale and clamp are those of the receiving half, in this order: 0.75 with scale 2
    // gives 1.5, then 1.
    if (auto v = compute(record, from, from == ALPHA_HALF || h == ALPHA_HALF ? 0 : channel)) {
      *v *= half.scale;
      if (half.flags & DEPEND_CLAMP) v = std::clamp(*v, 0.0f, 1.0f);
      return {.kind = Fact::Number, .number = *v};
    }
    Fact fact = {};
    const bool copy = half.flags & DEPEND_COPY;
    if (!copy && !(half.flags & DEPEND_PRODUCT)) return {};
    for (unsigned i = 0; i < (copy ? 1 : 2); ++i) {
      const std::uint32_t o = half.operand[i];
      if (!isRegisterOperand(o)) return {};
      fact.modifiers[i] = o >> 28 & 3;
      fact.reg[i] = record.sourceReg[operandSource(o) + 3 * h];
      // This is the version before the record's own writes, since learn() increases the versions
      // later.
      fact.version[i] = version(fact.reg[i], channel);
    }
    fact.kind = copy ? Fact::Copy : Fact::Product;
    return fact;
  }

  void learn(const DependRecord& record) {
    // Both halves read their sources before either writes, so all facts are gathered before any is
    // stored. If one half copies r0 to r1 while the other overwrites the same channel of r0, the
    // copy is outdated at once, as it should be. Records other than ALU leave None.
    Fact facts[2][4] = {};
    for (unsigned h = 0; h < 2 && record.recordKind == DEPEND_ALU; ++h)
      for (unsigned c = 0; c < 4; ++c)
        if (record.half[h].writeMask >> c & 1) facts[h][c] = resultOf(record, h, c);
    for (unsigned h = 0; h < 2; ++h)
      for (unsigned c = 0; c < 4; ++c) {
        if (!(record.half[h].writeMask >> c & 1)) continue;
        Register& to = registers_[record.half[h].dest];
        to.fact[c] = facts[h][c];
        ++to.version[c];
      }
  }

  Register* registers_;
  const KnownConstants& constants_;
};

// If a move to an output copies a result unchanged, the half that computed the result writes the output instead. Each
// output channel has one writer.
bool tavikPSOptForwardOutputs(const DependGraph& graph) {
  bool changed = false;
  for (std::uint32_t at = 0; at < graph.count; ++at) {
    DependRecord& record = graph.records[at];
    for (unsigned h = 0; h < 2 && record.recordKind == DEPEND_ALU; ++h) {
      DependHalf& move = record.half[h];
      const std::uint32_t o = move.operand[0];
      constexpr std::uint32_t kinds = DEPEND_COPY | DEPEND_COPY_NEGATED | DEPEND_COPY_ABSOLUTE;
      if (!move.outputMask || (move.flags & kinds) != DEPEND_COPY || !isRegisterOperand(o)) continue;
      const std::uint16_t reg = record.sourceReg[operandSource(o) + 3 * h];
      if (reg & neutralConstant) continue;
      const unsigned channels = h == ALPHA_HALF ? 8 : move.outputMask;
      // `from` is the writer's index plus one, so 0 means that no record before the move writes
      // the register.
      std::uint32_t from = at;
      while (from > 0 && !WritesRegister(&graph.records[from - 1], reg, channels)) --from;
      if (!from || graph.records[from - 1].recordKind != DEPEND_ALU) continue;
      DependRecord& producer = graph.records[from - 1];
      DependHalf& half = producer.half[h];
      // The nearest writer must provide all channels in the same half; otherwise some of them come
      // from elsewhere, and the move stays.
      if (half.dest != reg || channels & ~half.writeMask) continue;
      // A half has one target for the low four mask bits, so two sets of them can be merged only
      // if they go to the same target.
      if (half.outputMask & 15 && move.outputMask & 15 && half.target != move.target) continue;
      if (move.outputMask & 15) half.target = move.target;
      half.outputMask |= move.outputMask;
      move.outputMask = 0;
      refreshDepend(producer);
      refreshDepend(record);
      changed = true;
    }
  }
  return changed;
}

}  // namespace

std::uint32_t tavikPSOptPropagateValues(const PassState& state) {
  constexpr int rounds = 64;  // few are needed in practice; limits the time for a shader
  const DependGraph& graph = *state.graph;
  for (int round = 0; round < rounds; ++round) {
    bool changed = false;
    // Starts afresh in each round, because the clean-up may have renamed registers and removed
    // records.
    Values values(state);
    for (std::uint32_t i = 0; i < graph.count; ++i) changed |= values.visit(graph.records[i]);
    // Outputs wait until operands have settled, so that a move already reads the original register
    // and not a copy of it. A change here starts another round.
    if (!changed) changed = tavikPSOptForwardOutputs(graph);
    if (!changed) break;
    if (const std::uint32_t error = state.clean()) return error;
  }
  return 0;
}
