// Small patterns of the second optimiser's graph that the chip can compute more cheaply. Each has a routine that finds
// it at an instruction and one that rewrites what was found. The best ones are tried first; an instruction takes part
// in one change a round, since all that is known about its readers is from before the round.
#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <utility>

#include "client/shaders/fragment/pso2_graph.h"

namespace {

// Rewrites the instruction graph in rounds until no pattern is found or the limit of rounds is
// reached. In a round each template goes over the instructions in turn: its match routine only
// looks, and puts all that the rewrite needs into a PSO2TemplateMatch, and PSO2ApplyTemplateMatch
// then claims the instructions with this mark bit and calls the rewrite. Rewrites change operands,
// scales and outputs but not the successor lists, so these must be built again before the next
// round. An instruction that has lost its readers is left where it is. Several rewrites only
// prepare a move or a scale that another template picks up in a later round.
constexpr std::uint32_t touchedMark = 16;

// What an operand reads, apart from the slot that it reads it through.
struct Operand {
  std::uint32_t select;  // without slot
  std::uint8_t modifier;
  // At most one of `producer` and `constant` is set. With neither, the operand is an inline
  // constant or the presubtract result, and takes no slot.
  PSO2Instruction* producer;
  std::uint16_t constant;

  // Two operands that read the same value through different slots are equal, since the slot is not
  // part of an Operand.
  bool operator==(const Operand&) const = default;
  // The modifier is not looked at: a negated one is still `is(pso2One)`.
  bool is(std::uint32_t inlineConstant) const { return select == inlineConstant; }
  bool reads(std::uint32_t arrangement) const {
    return (producer || constant) && pso2ArrangementOf(select) == arrangement;
  }
};
constexpr Operand inlineOperand(std::uint32_t constant) { return {constant, 0, nullptr, 0}; }
// The result of `i`, read with the channels and the modifier of `readLike`.
constexpr Operand resultOf(PSO2Instruction& i, const Operand& readLike) {
  return {readLike.select, readLike.modifier, &i, 0};
}

// The low four bits of a select name the slot, one bit each: slot 2 is the value 4. They are taken
// out here and put back by setOperands, which may choose another slot.
Operand operandOf(const PSO2Instruction& i, unsigned index) {
  const int slot = pso2SlotOf(i.select[index]);
  if (slot < 0) return {i.select[index], i.modifier[index], nullptr, 0};
  const bool has = pso2Has(i, static_cast<unsigned>(slot));
  return {i.select[index] & ~15u, i.modifier[index], has ? i.source[slot] : nullptr,
          has ? std::uint16_t{0} : i.constantRef[slot]};
}

// Gives the instruction new operands, and its presubtract unit new inputs; slots follow from that.
void setOperands(PSO2Instruction& i, std::initializer_list<Operand> operands,
                 std::initializer_list<Operand> presub = {}, unsigned presubOperation = 0) {
  // Drops the old presubtract operation together with the slots. Callers must therefore have
  // copied the operands out with operandOf beforehand. writeControl stays as it is, so scale,
  // clamp and write mask survive unless the caller changes them.
  i.flags = 0;
  for (unsigned slot = 0; slot < 4; ++slot) pso2ClearSlot(i, slot);
  const auto fill = [&](unsigned slot, const Operand& o) {
    if (o.producer)
      pso2SetSource(i, slot, o.producer);
    else
      pso2SetConstant(i, slot, o.constant);
  };
  // The inputs of the presubtract unit come first, in slots 0 and 1, and their order matters: with
  // NEUTRAL_B_MINUS_A, the inputs {c, a} give a - c.
  unsigned used = 0;
  for (const Operand& input : presub) fill(used++, input);
  if (used) i.flags |= static_cast<std::uint8_t>(pso2RgbPresub | presubOperation << 4);
  unsigned index = 0;
  for (const Operand& o : operands) {
    i.select[index] = o.select;
    i.modifier[index++] = o.modifier;
    // Inline constants and the presubtract result need no slot.
    if (!o.producer && !o.constant) continue;
    unsigned slot = 0;
    while (slot < used && (i.source[slot] != o.producer || i.constantRef[slot] != o.constant)) ++slot;
    // An operand shares the slot of an earlier one with the same source, also one of the
    // presubtract inputs. For (a - c) b + c the unit takes c and a, b gets the third slot and the
    // last c goes back to slot 0. Channels and modifiers belong to the operand, so they may differ
    // within one slot.
    if (slot == used) fill(used++, o);
    i.select[index - 1] |= 1u << slot;
  }
}

// Reads through `outer` what `inner` reads for the instruction between them.
bool compose(Operand& inner, const Operand& outer) {
  // Only the channels are composed here; callers combine the modifiers. An inline constant stays
  // as it is.
  if (isPso2Constant(inner.select)) return true;
  // One channel of the inner value is wanted, so it must come from a single channel of the source.
  // Reading .yyy of something that was read as .yzx gives .zzz.
  if (pso2ArrangementOf(outer.select) == PSO2_REPLICATE) {
    const std::uint32_t channel = pso2ChannelsFor(inner.select, pso2ChannelsOf(outer.select));
    if (!std::has_single_bit(channel)) return false;
    inner.select = pso2Read(channel, PSO2_REPLICATE);
    return true;
  }
  // A replicated inner operand looks the same through any arrangement. Otherwise the outer one
  // must leave the channels in place, and the inner one is narrowed to those that are still
  // needed; a rotation is refused.
  return pso2ArrangementOf(inner.select) == PSO2_REPLICATE ||
         (pso2ArrangementOf(outer.select) == PSO2_XYZ && pso2Narrow(inner.select, pso2ChannelsOf(outer.select)));
}

bool clamps(const PSO2Instruction& i) { return i.writeControl & pso2Clamp; }
// Replaces only the low three bits, which hold the scale, and keeps the clamp.
void setShift(PSO2Instruction& i, int shift) {
  i.writeControl = static_cast<std::uint8_t>((i.writeControl & ~7u) | PSO2IShiftsToOMOD(shift));
}
// The output scale goes from 1/8 (-3) to 8 (3).
bool canShift(int shift) { return shift >= -3 && shift <= 3; }
bool isPlainMad(const PSO2Instruction& i) { return i.opcode == PSO2_MAD && !PSO2ISrcp(&i); }
// Nobody but that one reader sees a change of the result, so a rewrite that adapts the reader may
// scale or absorb it. Null, as for a constant operand, gives false.
bool isFolded(const PSO2Instruction* i) {  // into its only reader
  return i && isPso2Alu(*i) && !i->outputs && PSO2IUsedOnce(i);
}

// A multiply-add without presubtraction, and what else is asked of it.
struct PSO2NodePattern {
  std::uint32_t addend = 0;                               // the constant that it adds; 0: anything
  enum Stage { Plain, Scaled, Clamped } stage = Clamped;  // the most that happens to its result
  bool folded = false;                                    // may become part of its only reader
};
// Null does not match, so the producer of an operand can be passed untested. A fixed addend must
// be there without a modifier. The stages include each other: Plain allows neither scale nor
// clamp, Scaled allows a scale, Clamped allows both.
bool PSO2MatchNodePattern(const PSO2Instruction* i, const PSO2NodePattern& pattern) {
  return i && isPlainMad(*i) && (!pattern.addend || (i->select[2] == pattern.addend && !i->modifier[2])) &&
         (pattern.stage == PSO2NodePattern::Clamped || !clamps(*i)) &&
         (pattern.stage != PSO2NodePattern::Plain || !PSO2IOutputShifts(i)) && (!pattern.folded || isFolded(i));
}
// A clamped product is left out because its clamp would be lost once the factors move into another
// instruction.
constexpr PSO2NodePattern scaledProduct = {.addend = pso2Zero, .stage = PSO2NodePattern::Scaled, .folded = true};

// A register's x, y and z as they are, or with this sign.
bool PSO2MatchOperandPattern(const Operand& o, std::uint8_t modifier = 0) {
  // The modifier must be exactly this one, so absolute values are refused as well.
  return o.reads(PSO2_XYZ) && o.modifier == modifier;
}

template <class Test>
bool allReaders(const PSO2Instruction& i, Test test) {
  // Without readers the answer is true; a match that needs a reader has to ask for one itself.
  for (const PSO2Successor* s = i.successors; s; s = s->next)
    if (!test(*s->instruction)) return false;
  return true;
}
template <class Change>
void forReaders(const PSO2Instruction& i, Change change) {
  for (const PSO2Successor* s = i.successors; s; s = s->next) change(*s->instruction);
}

// Carries a finding from the match routine to its rewrite. The operands are copies made before
// anything changes, so the rewrite can overwrite instructions in any order. A match routine may
// leave it half filled when it returns false, as it is thrown away then.
struct PSO2TemplateMatch {
  PSO2Instruction* v[3];             // the instructions of the pattern; the first is where it was found
  const PSO2Instruction* readersOf;  // all of whose readers change as well
  Operand o[4];                      // what the rewritten instructions read
  int number;                        // a power of two, an arrangement or a presubtract operation
};

// Serves for one round only, since the order of instructions and the marks are taken afresh for
// each.
class Templates {
 public:
  explicit Templates(PSO2Context* context) : c_(*context) {}

  // Applies what it finds. Returns whether anything changed.
  bool PSO2FindTemplateMatches() {
    order_ = PSO2DAGWalkPost(&c_);
    // Marks left from the round before would keep their instructions out of this one.
    PSO2ClearWalkedMarkers(&c_, touchedMark);
    struct Template {
      bool (Templates::*match)(PSO2Instruction&, PSO2TemplateMatch&) const;
      Rewrite apply;
    };
    // Products are folded into sums before their factors become scales, which would stand in the way.
    using T = Templates;
    constexpr Template byScore[] = {
        {&T::PSO2CheckDuplicate, &T::PSO2ApplyDuplicate},
        {&T::PSO2CheckMovePropagation, &T::PSO2ApplyMovePropagation},
        {&T::matchAddFold, &T::PSO2ApplyAddFold},
        {&T::PSO2MatchConstantShift, &T::PSO2ApplyConstantShift},
        {&T::matchDotProductScale, &T::PSO2ApplyDotProductScale},
        {&T::PSO2CheckLerpPresubtract, &T::PSO2ApplyLerpPresubtract},
        {&T::matchBlend, &T::PSO2ApplyBlendPresubtract},
        {&T::PSO2CheckGatherRotation, &T::PSO2ApplyGatherRotation},
        {&T::matchConstantProduct, &T::PSO2ApplyConstantProduct},
        {&T::PSO2MatchConsumerShift, &T::PSO2ApplyConsumerShift},
        {&T::PSO2MatchNegatedScale, &T::applyNegatedScale},
        {&T::PSO2MatchShiftSwap, &T::applyShiftSwap},
    };
    bool changed = false;
    // The template is the outer loop: a duplicate anywhere in the graph is dealt with before the
    // first sum is folded, and an instruction claimed by an earlier template is no longer open to
    // the later ones.
    for (const Template& t : byScore)
      for (PSO2Instruction* i : order_) {
        if (i->marks & touchedMark) continue;
        PSO2TemplateMatch match;  // the rest is written by who finds something
        std::ranges::fill(match.v, nullptr);
        match.v[0] = i;
        match.readersOf = nullptr;
        // The rewrite runs even if `changed` is true already, because |= does not skip its right
        // side.
        changed |= (this->*t.match)(*i, match) && PSO2ApplyTemplateMatch(match, t.apply);
      }
    return changed;
  }

 private:
  using Rewrite = void (Templates::*)(const PSO2TemplateMatch&) const;

  // False when something in the match has changed in this round already.
  bool PSO2ApplyTemplateMatch(const PSO2TemplateMatch& match, Rewrite apply) const {
    // Everything is tested before anything is marked, so a refused match leaves no marks that
    // would block others. Instructions that the rewrite only reads from need not be in the match.
    const auto isFree = [](const PSO2Instruction& i) { return !(i.marks & touchedMark); };
    for (const PSO2Instruction* i : match.v)
      if (i && !isFree(*i)) return false;
    if (match.readersOf && !allReaders(*match.readersOf, isFree)) return false;
    const auto mark = [](PSO2Instruction& i) { i.marks |= touchedMark; };
    for (PSO2Instruction* i : match.v)
      if (i) mark(*i);
    if (match.readersOf) forReaders(*match.readersOf, mark);
    (this->*apply)(match);
    return true;
  }

  // Only the source changes. Channels and modifiers of the reader stay, which is right because
  // both instructions compute the same in every channel.
  static void readInstead(PSO2Instruction& reader, const PSO2Instruction& old, PSO2Instruction& now) {
    for (unsigned slot = 0; slot < 4; ++slot)
      if (pso2Has(reader, slot) && reader.source[slot] == &old) reader.source[slot] = &now;
  }

  // The power of two that one of the factors is, not one itself: False: it is none. `x` becomes the other factor with
  // the sign that is left for it.
  bool powerFactor(const PSO2Instruction& v0, unsigned k, int& shift, Operand& x) const {
    // An absolute value is refused by treating it as no power at all. Otherwise the result is the
    // sign of the constant, and `shift` its exponent: for -4 the sign is -1 and the shift 2.
    const int sign = v0.modifier[k] & NEUTRAL_ABSOLUTE ? 0 : PSO2IConstantShifts(&c_, &v0, k, &shift);
    // The rewrites put an inline one in place of the factor. If that matched again, the same
    // instruction would be rewritten in every round.
    if (!sign || operandOf(v0, k).is(pso2One)) return false;
    x = operandOf(v0, 1 - k);
    // The constant's own sign and the modifier cancel out: -4 read with a minus leaves x alone,
    // while -4 or a negated 4 negates x.
    if ((sign < 0) != (v0.modifier[k] == NEUTRAL_NEGATE)) x.modifier ^= NEUTRAL_NEGATE;
    return true;
  }

  // ---- The same computed twice -------------------------------------------------------------------------------------

  bool PSO2CheckDuplicate(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    // A kill is there for its effect and not for a result that somebody could read from another
    // instruction.
    if (v0.opcode == PSO2_COLLECTOR || v0.opcode == PSO2_KIL) return false;
    // The instruction to be dropped must not write an output; v0 may, because it stays. Operands
    // are compared slot by slot, so the same sum with its operands in other slots is not found.
    const auto same = [&](const PSO2Instruction* i) {
      return i != &v0 && i->opcode == v0.opcode && !i->outputs && i->unitIndex == v0.unitIndex &&
             i->inputInfo == v0.inputInfo && i->writeControl == v0.writeControl && i->flags == v0.flags &&
             std::ranges::equal(i->source, v0.source) && std::ranges::equal(i->constantRef, v0.constantRef) &&
             std::ranges::equal(i->select, v0.select) && std::ranges::equal(i->modifier, v0.modifier);
    };
    const auto found = std::ranges::find_if(order_, same);
    if (found == order_.end()) return false;
    m.readersOf = m.v[1] = *found;
    return true;
  }
  // Afterwards v[1] has no readers left.
  void PSO2ApplyDuplicate(const PSO2TemplateMatch& m) const {
    forReaders(*m.v[1], [&](PSO2Instruction& reader) { readInstead(reader, *m.v[1], *m.v[0]); });
  }

  // ---- Whoever reads a move reads its source, and its output goes to who computed it -------------------------------

  bool PSO2CheckMovePropagation(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    const int moved = PSO2IMOVInput(&v0);
    // The move must pass its source on unchanged: no scale or clamp, no presubtraction, and no
    // sign on the factor that x is multiplied by.
    if (moved < 0 || PSO2IOutputModifiers(&v0) || PSO2ISrcp(&v0) || (moved < 2 && v0.modifier[1 - moved])) return false;
    const Operand x = operandOf(v0, static_cast<unsigned>(moved));
    const bool replicates = x.reads(PSO2_REPLICATE);
    // Readers get a new source and perhaps a new channel, but no new modifier, so a sign or
    // absolute value on x would be lost. Rotated reads are refused too.
    if (x.modifier || (!replicates && !x.reads(PSO2_XYZ))) return false;
    const PSO2Instruction* p = x.producer;
    const unsigned shown = pso2ResultChannels({.outputs = v0.outputs});
    // The output can go to the producer only if that is an arithmetic instruction without an
    // output of its own which writes all the channels shown. A replicated channel must also be in
    // its place already: a move of y to output x is refused, because the producer has the value in
    // y.
    if (shown && (!p || !isPso2Alu(*p) || p->outputs || shown & ~pso2WriteMask(*p) ||
                  (replicates && shown != pso2ChannelsOf(x.select))))
      return false;
    m.readersOf = &v0;
    m.v[1] = x.producer;
    m.o[0] = x;
    // A texture read can take over a whole vector from a producer, but neither a constant nor a
    // replicated channel. The inputs of a presubtract unit are read by slot and have no select in
    // which the replicated channel could be written, hence the check of slots 0 and 1.
    return allReaders(v0, [&](const PSO2Instruction& reader) {
      if (reader.opcode == PSO2_COLLECTOR) return true;
      if (isPso2Texture(reader)) return p && !replicates;
      for (unsigned slot = 0; slot < 2; ++slot)
        if (replicates && pso2Has(reader, slot) && reader.source[slot] == &v0 && PSO2ISrcpSrcinput(&reader, slot))
          return false;
      return true;
    });
  }
  void PSO2ApplyMovePropagation(const PSO2TemplateMatch& m) const {
    const auto& [move, p, unused] = m.v;
    const Operand& x = m.o[0];
    forReaders(*move, [&](PSO2Instruction& reader) {
      for (unsigned slot = 0; slot < 4; ++slot) {
        if (!pso2Has(reader, slot) || reader.source[slot] != move) continue;
        if (p)
          pso2SetSource(reader, slot, p);
        else
          pso2SetConstant(reader, slot, x.constant);
        // For a replicated source, every operand that reads through this slot is turned to the one
        // channel; the slot bits stay. For a source read as x, y, z the select is right already.
        for (std::uint32_t& select : reader.select)
          if (x.reads(PSO2_REPLICATE) && reader.opcode != PSO2_COLLECTOR &&
              pso2SlotOf(select) == static_cast<int>(slot))
            select = (select & ~pso2ReadMask) | (x.select & pso2ReadMask);
      }
    });
    // The match has made sure that the producer computes these channels and has no output that
    // would be overwritten.
    if (!move->outputs) return;
    p->outputs = move->outputs;
    p->target = move->target;
  }

  // ---- Powers of two are scales ------------------------------------------------------------------------------------

  // With nothing to add, x times a power of two needs no factor. Otherwise whoever computed x can still scale it.
  bool PSO2MatchConstantShift(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    if (!isPlainMad(v0)) return false;
    const Operand addend = operandOf(v0, 2);
    for (unsigned k = 0; k < 2; ++k) {
      int shift;
      Operand x;
      // A constant x is passed over here, having no instruction that computes it.
      if (!powerFactor(v0, k, shift, x) || !x.producer) continue;
      PSO2Instruction* scaled = &v0;
      // x * 4 + 0 becomes x * 1 + 0 with a scale of 4 on v0 itself. In x * 4 + c that scale would
      // catch c as well, so the producer of x is scaled instead.
      if (!addend.is(pso2Zero)) {
        scaled = x.producer;
        // The producer may have no other reader, and v0 must not add the same value, since that
        // would grow too. A clamped producer is refused: 4 times a clamped value is not the
        // clamped fourfold value.
        if (!isFolded(scaled) || clamps(*scaled) || scaled == addend.producer) continue;
      }
      m.v[1] = scaled;
      // Adds to a scale that is there already: a factor of 4 on something halved gives 2 - 1 = 1,
      // a doubling. If the sum is out of range the match fails without trying the other factor.
      m.number = shift + PSO2IOutputShifts(scaled);
      m.o[0] = x;
      m.o[1] = addend;
      return canShift(m.number);
    }
    return false;
  }
  void PSO2ApplyConstantShift(const PSO2TemplateMatch& m) const {
    // v[1] is either v0 itself or the producer of x. Setting operands does not touch the scale, so
    // this works for both.
    setOperands(*m.v[0], {m.o[0], inlineOperand(pso2One), m.o[1]});
    setShift(*m.v[1], m.number);
  }

  // Every reader multiplies by the same power of two.
  int factorOf(const PSO2Instruction& reader, const PSO2Instruction& v0, int& shift) const {
    // Returns which factor of the reader is the power of two, or -1. v0 must be the other factor
    // and nothing else in the reader: were it the addend too, scaling it would change the sum.
    // Only a positive constant without a modifier counts.
    for (unsigned k = 0; k < 2; ++k)
      if (operandOf(reader, 1 - k).producer == &v0 && operandOf(reader, k).producer != &v0 &&
          operandOf(reader, 2).producer != &v0 && !reader.modifier[k] &&
          PSO2IConstantShifts(&c_, &reader, k, &shift) == 1)
        return static_cast<int>(k);
    return -1;
  }
  bool PSO2MatchConsumerShift(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    // An output would show the scaled value, and a clamp would cut it off, so v0 may have neither.
    if (!isPso2Alu(v0) || v0.outputs || clamps(v0) || !v0.successors) return false;
    int common = 0;
    // `common` is 0 until the first reader has been seen, which works because a shift of 0 is
    // refused. With readers r * 4 + c and r * 4 + d, r is scaled by 4 and they become r * 1 + c
    // and r * 1 + d.
    const auto agrees = [&](const PSO2Instruction& reader) {
      int shift;
      if (!isPlainMad(reader) || factorOf(reader, v0, shift) < 0 || !shift || (common && common != shift)) return false;
      common = shift;
      return true;
    };
    if (!allReaders(v0, agrees)) return false;
    m.readersOf = &v0;
    m.number = common + PSO2IOutputShifts(&v0);
    return canShift(m.number);
  }
  void PSO2ApplyConsumerShift(const PSO2TemplateMatch& m) const {
    forReaders(*m.v[0], [&](PSO2Instruction& reader) {
      int shift;
      // The factor may be in another place in each reader, so it is looked up again, before
      // setOperands overwrites it. It cannot be -1, as the match has accepted every reader.
      const auto k = static_cast<unsigned>(factorOf(reader, *m.v[0], shift));
      setOperands(reader, {operandOf(reader, 1 - k), inlineOperand(pso2One), operandOf(reader, 2)});
    });
    setShift(*m.v[0], m.number);
  }

  // A dot product of which one reader wants twice as much, as reflections do.
  bool matchDotProductScale(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    if (v0.opcode != PSO2_DP3 || PSO2IOutputModifiers(&v0) || v0.outputs || PSO2ISuccessorCount(&v0) != 2) return false;
    // There are exactly two readers. They are swapped if need be, so that v1 is the one that
    // doubles and v2 the one that wants the plain value.
    PSO2Instruction *v1 = v0.successors->instruction, *v2 = v0.successors->next->instruction;
    if (PSO2IOutputShifts(v1) != 1) std::swap(v1, v2);
    // These conditions let v1 become a plain move that PSO2CheckMovePropagation accepts once its
    // scale is gone.
    if (PSO2IMOVInput(v1) != 0 || PSO2IOutputShifts(v1) != 1 || clamps(*v1) || v1->outputs || PSO2ISrcp(v1) ||
        v1->modifier[0] || v1->modifier[1] ||
        (!operandOf(*v1, 0).reads(PSO2_REPLICATE) && !operandOf(*v1, 0).reads(PSO2_XYZ)))
      return false;
    m.readersOf = m.v[1] = v1;
    m.v[2] = v2;
    // v2 must use the dot product only as its first factor, with an inline one as the second: that
    // one is where the half goes.
    return isPlainMad(*v2) && operandOf(*v2, 0).producer == &v0 && v2->select[1] == pso2One &&
           operandOf(*v2, 2).producer != &v0;
  }
  void PSO2ApplyDotProductScale(const PSO2TemplateMatch& m) const {
    // The dot product now yields 2d. v2 reads 2d * 1/2, which is d again, and v1 passes 2d on
    // without a scale.
    m.v[2]->select[1] = pso2Half;
    setShift(*m.v[0], 1);
    m.v[1]->writeControl &= ~7u;  // a move now, which goes in the next round
  }

  // a b, of which one factor is a scaled move: the other one can be scaled as well, and the move is of no use then.
  bool PSO2MatchShiftSwap(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    if (!isPlainMad(v0)) return false;
    for (unsigned k = 0; k < 2; ++k) {
      PSO2Instruction *p = operandOf(v0, k).producer, *q = operandOf(v0, 1 - k).producer;
      // Both factors get another value, so each must have this reader only; without that, others
      // would see the change. The same producer on both sides is refused.
      if (p == q || !isFolded(p) || !isFolded(q) || clamps(*p) || clamps(*q)) continue;
      // p must be a scaled move and q neither a move nor scaled. After the change q carries the
      // scale and p none, so the pair does not match again and the scale cannot wander back and
      // forth. As q had no scale, that of p fits without a range check.
      if (PSO2IMOVInput(p) < 0 || !PSO2IOutputShifts(p) || PSO2IMOVInput(q) >= 0 || PSO2IOutputShifts(q)) continue;
      m.v[1] = p;
      m.v[2] = q;
      return true;
    }
    return false;
  }
  void applyShiftSwap(const PSO2TemplateMatch& m) const {
    // The scale is read from the move before it is cleared there.
    setShift(*m.v[2], PSO2IOutputShifts(m.v[1]));
    setShift(*m.v[1], 0);
  }

  // ---- Sums --------------------------------------------------------------------------------------------------------

  // r = a b; s = r + c.
  bool matchAddFold(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    if (!isPlainMad(v0)) return false;
    // Finds the inline one, without a sign, that makes v0 a sum. Its terms are the other factor
    // and the addend, and either may be the product.
    unsigned one = 0;
    while (one < 2 && (v0.select[one] != pso2One || v0.modifier[one])) ++one;
    if (one == 2) return false;
    const Operand terms[] = {operandOf(v0, 1 - one), operandOf(v0, 2)};
    for (unsigned t = 0; t < 2; ++t) {
      const Operand &product = terms[t], &addend = terms[1 - t];
      PSO2Instruction *v1 = product.producer, *v2 = addend.producer;
      // Refuses a value added to itself: its producer would have a second use in the same sum.
      if (v1 == v2 || !PSO2MatchNodePattern(v1, scaledProduct)) continue;
      Operand a = operandOf(*v1, 0), b = operandOf(*v1, 1);
      // The factors are now read directly, so the way in which v0 read the product has to be
      // applied to both.
      if (!compose(a, product) || !compose(b, product)) continue;
      // A scaled product makes the sum a scaled one, and the addend has to make up for it.
      m.number = PSO2IOutputShifts(v1);
      // r = 2ab and s = r + c become s = 2 (ab + c/2). The addend must therefore come from an
      // instruction that can be halved for this reader alone, and v0 must have no scale or clamp
      // yet. A constant addend has no such instruction.
      if (m.number && (PSO2IOutputModifiers(&v0) || !isFolded(v2) || PSO2IOutputModifiers(v2))) continue;
      // |ab| is |a| |b|, so both factors take the absolute value, in place of any sign they had. A
      // minus in front goes to one factor only, as two would cancel out.
      if (product.modifier & NEUTRAL_ABSOLUTE) a.modifier = b.modifier = NEUTRAL_ABSOLUTE;
      a.modifier ^= product.modifier & NEUTRAL_NEGATE;
      m.v[1] = v1;
      // Without a scale the addend's producer stays as it is, and is left out of the match so that
      // it remains free for others.
      m.v[2] = m.number ? v2 : nullptr;
      m.o[0] = a, m.o[1] = b, m.o[2] = addend;
      return true;
    }
    return false;
  }
  void PSO2ApplyAddFold(const PSO2TemplateMatch& m) const {
    setOperands(*m.v[0], {m.o[0], m.o[1], m.o[2]});
    if (!m.number) return;
    // The scales are opposite: with a doubled product, v0 gets 1 and the addend's producer -1.
    setShift(*m.v[0], m.number);
    setShift(*m.v[2], -m.number);
  }

  // ---- Work for the presubtract unit -------------------------------------------------------------------------------

  // (a - c) b + c: the unit makes the difference.
  bool PSO2CheckLerpPresubtract(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    // c is read twice, as addend and inside the difference, so it must be a plain vector here.
    const Operand c = operandOf(v0, 2);
    if (!isPlainMad(v0) || !PSO2MatchOperandPattern(c)) return false;
    for (unsigned d = 0; d < 2; ++d) {
      const Operand difference = operandOf(v0, d), b = operandOf(v0, 1 - d);
      PSO2Instruction* v1 = difference.producer;
      // The difference must have no other reader, no scale and no clamp, because the presubtract
      // unit takes its place. b must not come from it as well.
      if (!PSO2MatchNodePattern(v1, {.stage = PSO2NodePattern::Plain, .folded = true}) ||
          !PSO2MatchOperandPattern(difference) || b.producer == v1)
        continue;
      const Operand a = operandOf(*v1, 0), minus = operandOf(*v1, 2);
      // The difference has to be a * 1 - c, with the same source for c as the addend of v0.
      if (v1->select[1] != pso2One || v1->modifier[1] || !PSO2MatchOperandPattern(a) ||
          !PSO2MatchOperandPattern(minus, NEUTRAL_NEGATE) || minus.producer != c.producer ||
          minus.constant != c.constant)
        continue;
      m.v[1] = v1;
      // Reads the unit's result through the channels by which v0 read the difference.
      m.o[0] = {difference.select | pso2Presub, 0, nullptr, 0};
      m.o[1] = b, m.o[2] = c, m.o[3] = a;
      return true;
    }
    return false;
  }
  void PSO2ApplyLerpPresubtract(const PSO2TemplateMatch& m) const {
    // Inputs c and a in this order, since the operation subtracts the first from the second.
    setOperands(*m.v[0], {m.o[0], m.o[1], m.o[2]}, {m.o[2], m.o[3]}, NEUTRAL_B_MINUS_A);
  }

  // a b + (1 - a b) c is (1 - c) a b + c.
  bool matchBlend(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    // v0 must be 1 - a b, written as a * -b + 1. After the swap below, `a` is the factor without a
    // sign; if both have one, the next check refuses it.
    if (!PSO2MatchNodePattern(&v0, {.addend = pso2One, .stage = PSO2NodePattern::Plain, .folded = true})) return false;
    Operand a = operandOf(v0, 0), b = operandOf(v0, 1);
    if (a.modifier) std::swap(a, b);
    if (!PSO2MatchOperandPattern(a) || !PSO2MatchOperandPattern(b, NEUTRAL_NEGATE)) return false;
    b.modifier = 0;
    // The pattern asked for a single reader, so the successor exists. The same holds for v3
    // further down.
    PSO2Instruction& v3 = *v0.successors->instruction;
    if (!PSO2MatchNodePattern(&v3, {.addend = pso2Zero, .stage = PSO2NodePattern::Plain, .folded = true})) return false;
    const unsigned first = operandOf(v3, 0).producer == &v0 ? 0 : 1;
    const Operand rest = operandOf(v3, first), c = operandOf(v3, 1 - first);
    // c must not be v0 itself, since v0 gets another meaning.
    if (!PSO2MatchOperandPattern(rest) || !PSO2MatchOperandPattern(c) || c.producer == &v0) return false;
    PSO2Instruction& v5 = *v3.successors->instruction;
    // v5 adds exactly what v3 made, in the same channels and without a sign. Its factors must be a
    // and b, in either order.
    if (!isPlainMad(v5) || operandOf(v5, 2) != resultOf(v3, rest)) return false;
    const Operand a5 = operandOf(v5, 0), b5 = operandOf(v5, 1);
    m.v[1] = &v3;
    m.v[2] = &v5;
    m.o[0] = a, m.o[1] = b, m.o[2] = c, m.o[3] = resultOf(v0, rest);
    return (a5 == a && b5 == b) || (a5 == b && b5 == a);
  }
  void PSO2ApplyBlendPresubtract(const PSO2TemplateMatch& m) const {
    const auto& [a, b, c, product] = m.o;
    // v0 now makes the product a b, and v5 reads it; v3 has no reader any more. With a = b = 0.5
    // and c = 0.2, both forms give 0.4: 0.25 + 0.75 * 0.2 and 0.8 * 0.25 + 0.2. A scale or clamp
    // on v5 still applies to the same value.
    setOperands(*m.v[0], {a, b, inlineOperand(pso2Zero)});
    setOperands(*m.v[2], {{c.select | pso2Presub, 0, nullptr, 0}, product, c}, {c}, NEUTRAL_1_MINUS_A);
  }

  // 1 - 2x and 1 - x: every reader's unit can do it.
  bool PSO2MatchNegatedScale(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    // With an output, v0 itself would still be needed and nothing would be gained.
    if (v0.outputs || !PSO2MatchNodePattern(&v0, {.addend = pso2One, .stage = PSO2NodePattern::Plain})) return false;
    for (const float scale : {2.0f, -2.0f, 1.0f, -1.0f}) {
      const int k = PSO2IFindConstantValue(&c_, &v0, scale);
      // The value may also be found in the addend, as index 2, which is not a factor.
      if (k < 0 || k > 1 || v0.modifier[k] & NEUTRAL_ABSOLUTE) continue;
      const Operand x = operandOf(v0, 1 - static_cast<unsigned>(k));
      if (!x.reads(PSO2_XYZ) || x.modifier & NEUTRAL_ABSOLUTE) continue;
      // The product must be negative. 2 * -x passes and so does -2 * x, but -2 * -x is positive
      // and is skipped.
      if ((scale < 0) == ((v0.modifier[k] ^ x.modifier) == NEUTRAL_NEGATE)) continue;  // 1 + x
      m.readersOf = &v0;
      m.o[0] = x;
      m.number = std::abs(scale) == 2 ? NEUTRAL_1_MINUS_2A : NEUTRAL_1_MINUS_A;
      // Each reader needs its own unit, so it must be an arithmetic instruction whose unit is
      // unused. It must read v0 without rotating or replicating it.
      return allReaders(v0, [&](const PSO2Instruction& reader) {
        if (!isPso2Alu(reader) || PSO2ISrcp(&reader)) return false;
        for (unsigned s = 0; s < 3; ++s)
          if (const Operand o = operandOf(reader, s); o.producer == &v0 && !o.reads(PSO2_XYZ)) return false;
        return true;
      });
    }
    return false;
  }
  void applyNegatedScale(const PSO2TemplateMatch& m) const {
    forReaders(*m.v[0], [&](PSO2Instruction& reader) {
      Operand o[3];
      // Operands that read v0 now read the unit, and keep their own sign. That leaves at most two
      // others which need slots besides x.
      for (unsigned s = 0; s < 3; ++s) {
        o[s] = operandOf(reader, s);
        if (o[s].producer == m.v[0]) o[s] = {o[s].select | pso2Presub, o[s].modifier, nullptr, 0};
      }
      setOperands(reader, {o[0], o[1], o[2]}, {m.o[0]}, static_cast<unsigned>(m.number));
    });
  }

  // ---- Places ------------------------------------------------------------------------------------------------------

  // A gather whose only reader turns it makes it the right way round.
  bool PSO2CheckGatherRotation(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    // The fourth channel must read nothing through a slot, since only the first three are turned.
    if (v0.opcode != PSO2_GATHER || !PSO2IUsedOnce(&v0) || pso2SlotOf(v0.select[3]) >= 0) return false;
    PSO2Instruction& v1 = *v0.successors->instruction;
    // 0 means that no operand reading v0 has been seen yet. All that do must turn it the same way,
    // otherwise no single order of the gather suits them.
    std::uint32_t arrangement = 0;
    for (unsigned s = 0; s < 3; ++s) {
      if (operandOf(v1, s).producer != &v0) continue;
      const std::uint32_t found = pso2ArrangementOf(v1.select[s]);
      if ((found != PSO2_YZX && found != PSO2_ZXY) || (arrangement && arrangement != found)) return false;
      arrangement = found;
    }
    // A presubtract input has no select that could be set straight afterwards.
    for (unsigned slot = 0; slot < 2; ++slot)
      if (pso2Has(v1, slot) && v1.source[slot] == &v0 && PSO2ISrcpSrcinput(&v1, slot)) return false;
    m.v[1] = &v1;
    m.number = static_cast<int>(arrangement);
    return arrangement;
  }
  void PSO2ApplyGatherRotation(const PSO2TemplateMatch& m) const {
    PSO2Instruction &v0 = *m.v[0], &v1 = *m.v[1];
    // The slots are overwritten while they are permuted, so the old state is read from a copy.
    const PSO2Instruction before = v0;
    std::uint32_t made = 0;
    for (unsigned c = 0; c < 3; ++c) {
      // The arrangement serves as the distance to rotate by. This counts on PSO2_YZX leaving 1 and
      // PSO2_ZXY leaving 2 when divided by 3. For yzx, the new x comes from the old y, y from z,
      // and z from (2 + 1) % 3 = 0, the old x.
      const unsigned from = (c + static_cast<unsigned>(m.number)) % 3;
      pso2ClearSlot(v0, c);
      v0.select[c] = before.select[from];
      if (pso2SlotOf(before.select[from]) < 0) continue;
      // Channel c is read through slot c, so the slot bit is replaced as well as the source.
      v0.select[c] = (before.select[from] & ~15u) | 1u << c;
      if (pso2Has(before, from))
        pso2SetSource(v0, c, before.source[from]);
      else
        pso2SetConstant(v0, c, before.constantRef[from]);
      made |= 1u << c;
    }
    pso2SetWriteMask(v0, made);
    // The reader now takes the channels in their own places, and only those that the gather fills
    // through a slot.
    for (unsigned s = 0; s < 3; ++s)
      if (operandOf(v1, s).producer == &v0) v1.select[s] = (v1.select[s] & ~pso2ReadMask) | pso2Read(made, PSO2_XYZ);
  }

  // (x k1) k2 is x (k1 k2), and a product of numbers finds a place more easily than one of vectors.
  bool matchConstantProduct(PSO2Instruction& v0, PSO2TemplateMatch& m) const {
    // One channel of a constant, replicated. A sign is allowed because it stays with the operand
    // when that moves into the new product.
    const auto isNumber = [](const Operand& o) {
      return o.constant && o.reads(PSO2_REPLICATE) && !(o.modifier & NEUTRAL_ABSOLUTE);
    };
    if (!isPlainMad(v0)) return false;
    for (unsigned k = 0; k < 2; ++k) {
      const Operand k2 = operandOf(v0, k), inner = operandOf(v0, 1 - k);
      PSO2Instruction* v1 = inner.producer;
      // v0 must not add the inner product as well, because v1 will hold the product of the numbers
      // instead.
      if (!isNumber(k2) || !inner.reads(PSO2_XYZ) || inner.modifier & NEUTRAL_ABSOLUTE ||
          !PSO2MatchNodePattern(v1, scaledProduct) || operandOf(v0, 2).producer == v1)
        continue;
      for (unsigned n = 0; n < 2; ++n) {
        const Operand k1 = operandOf(*v1, n);
        Operand x = operandOf(*v1, 1 - n);
        if (!isNumber(k1) || !x.producer || !x.reads(PSO2_XYZ)) continue;
        // x is now read directly by v0, so it takes on the channels and the sign with which v0
        // read the inner product.
        if (!compose(x, inner)) return false;
        x.modifier ^= inner.modifier;
        m.v[1] = v1;
        m.o[0] = x, m.o[1] = k1, m.o[2] = k2, m.o[3] = operandOf(v0, 2);
        return true;
      }
    }
    return false;
  }
  void PSO2ApplyConstantProduct(const PSO2TemplateMatch& m) const {
    const auto& [x, k1, k2, addend] = m.o;
    // (x * 3) * 5 becomes x * 15, with v1 computing 3 * 5. A scale on v1 stays there and still
    // counts: if it doubled, v1 yields 30.
    setOperands(*m.v[1], {k1, k2, inlineOperand(pso2Zero)});
    // The product is a single number, so v1 writes only the first channel, which v0 then reads
    // replicated.
    pso2SetWriteMask(*m.v[1], 1);
    setOperands(*m.v[0], {x, {pso2Replicate(0), 0, m.v[1], 0}, addend});
  }

  PSO2Context& c_;
  std::vector<PSO2Instruction*> order_;
};

}  // namespace

// Returns 0 if the successor lists cannot be built, otherwise 1, whether or not anything was
// changed. The lists are built anew in each round because the rewrites leave them out of date.
// Stopping at the limit of rounds only leaves some patterns unused, as every round ends with a
// complete graph.
int PSO2TemplateTransformOptimiser(PSO2Context* context) {
  constexpr int rounds = 50;
  for (int i = 0; i < rounds; ++i) {
    if (!PSO2CreateSuccessorList(context)) return 0;
    if (!Templates(context).PSO2FindTemplateMatches()) break;
  }
  return 1;
}
