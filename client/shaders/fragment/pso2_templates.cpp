// Small patterns of the second optimiser's graph that the chip can compute more cheaply. The best ones are tried first;
// an instruction takes part in one change a round, since all that is known about its readers is from before the round.
#include <algorithm>
#include <initializer_list>
#include <utility>

#include "client/shaders/fragment/pso2_graph.h"

namespace {

constexpr std::uint32_t touchedMark = 16;

// What an operand reads, apart from the slot that it reads it through.
struct Operand {
  std::uint32_t select;  // without slot
  std::uint8_t modifier;
  PSO2Instruction* producer;
  std::uint16_t constant;

  bool operator==(const Operand&) const = default;
  bool is(std::uint32_t inlineConstant) const { return select == inlineConstant; }
  bool reads(std::uint32_t arrangement) const {
    return (producer || constant) && pso2ArrangementOf(select) == arrangement;
  }
};
constexpr Operand inlineOperand(std::uint32_t constant) { return {constant, 0, nullptr, 0}; }
constexpr Operand resultOf(PSO2Instruction& i, const Operand& readLike) {
  return {readLike.select, readLike.modifier, &i, 0};
}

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
  i.flags = 0;
  for (unsigned slot = 0; slot < 4; ++slot) pso2ClearSlot(i, slot);
  const auto fill = [&](unsigned slot, const Operand& o) {
    if (o.producer)
      pso2SetSource(i, slot, o.producer);
    else
      pso2SetConstant(i, slot, o.constant);
  };
  unsigned used = 0;
  for (const Operand& input : presub) fill(used++, input);
  if (used) i.flags |= static_cast<std::uint8_t>(pso2RgbPresub | presubOperation << 4);
  unsigned index = 0;
  for (const Operand& o : operands) {
    i.select[index] = o.select;
    i.modifier[index++] = o.modifier;
    if (!o.producer && !o.constant) continue;
    unsigned slot = 0;
    while (slot < used && (i.source[slot] != o.producer || i.constantRef[slot] != o.constant)) ++slot;
    if (slot == used) fill(used++, o);
    i.select[index - 1] |= 1u << slot;
  }
}

// Reads through `outer` what `inner` reads for the instruction between them.
bool compose(Operand& inner, const Operand& outer) {
  if (isPso2Constant(inner.select)) return true;
  if (pso2ArrangementOf(outer.select) == PSO2_REPLICATE) {
    const std::uint32_t channel = pso2ChannelsFor(inner.select, pso2ChannelsOf(outer.select));
    if (!std::has_single_bit(channel)) return false;
    inner.select = pso2Read(channel, PSO2_REPLICATE);
    return true;
  }
  return pso2ArrangementOf(inner.select) == PSO2_REPLICATE ||
         (pso2ArrangementOf(outer.select) == PSO2_XYZ && pso2Narrow(inner.select, pso2ChannelsOf(outer.select)));
}

bool hasStage(const PSO2Instruction& i) { return i.writeControl & 15; }
bool clamps(const PSO2Instruction& i) { return i.writeControl & pso2Clamp; }
void setShift(PSO2Instruction& i, int shift) {
  i.writeControl = static_cast<std::uint8_t>((i.writeControl & ~7u) | PSO2IShiftsToOMOD(shift));
}
bool isPlainMad(const PSO2Instruction& i) { return i.opcode == PSO2_MAD && !pso2UsesPresub(i); }
bool isFolded(const PSO2Instruction* i) {  // into its only reader
  return i && isPso2Alu(*i) && !i->outputs && PSO2ISuccessorCount(i) == 1;
}

class Templates {
 public:
  explicit Templates(PSO2Context* context) : c_(*context) {}

  // Returns whether anything changed.
  bool round() {
    order_ = pso2Order(&c_);
    for (PSO2Instruction* i : order_) i->marks &= ~touchedMark;
    using Template = bool (Templates::*)(PSO2Instruction&);
    // Products are folded into sums before their factors become scales, which would stand in the way.
    constexpr Template byScore[] = {&Templates::PSO2ApplyDuplicate,       &Templates::PSO2ApplyMovePropagation,
                                    &Templates::PSO2ApplyAddFold,         &Templates::PSO2ApplyConstantShift,
                                    &Templates::PSO2ApplyDotProductScale, &Templates::PSO2ApplyConstantShiftToProducer,
                                    &Templates::PSO2ApplyLerpPresubtract, &Templates::PSO2ApplyBlendPresubtract,
                                    &Templates::PSO2ApplyGatherRotation,  &Templates::PSO2ApplyConstantProduct,
                                    &Templates::PSO2ApplyConsumerShift,   &Templates::PSO2ApplyNegatedScale};
    bool changed = false;
    for (const Template attempt : byScore)
      for (PSO2Instruction* i : order_)
        if (!(i->marks & touchedMark)) changed |= (this->*attempt)(*i);
    return changed;
  }

 private:
  // False when one of them has changed in this round already.
  bool take(std::initializer_list<PSO2Instruction*> all) {
    for (const PSO2Instruction* i : all)
      if (i && i->marks & touchedMark) return false;
    for (PSO2Instruction* i : all)
      if (i) i->marks |= touchedMark;
    return true;
  }
  bool takeReaders(PSO2Instruction& i, std::initializer_list<PSO2Instruction*> others) {
    for (const PSO2Successor* s = i.successors; s; s = s->next)
      if (s->instruction->marks & touchedMark) return false;
    if (!take(others)) return false;
    for (const PSO2Successor* s = i.successors; s; s = s->next) s->instruction->marks |= touchedMark;
    return true;
  }
  template <class Test>
  static bool allReaders(const PSO2Instruction& i, Test test) {
    for (const PSO2Successor* s = i.successors; s; s = s->next)
      if (!test(*s->instruction)) return false;
    return true;
  }

  static void readInstead(PSO2Instruction& reader, const PSO2Instruction& old, PSO2Instruction& now) {
    for (unsigned slot = 0; slot < 4; ++slot)
      if (pso2Has(reader, slot) && reader.source[slot] == &old) reader.source[slot] = &now;
  }

  bool PSO2ApplyDuplicate(PSO2Instruction& v0) {
    if (v0.opcode == PSO2_COLLECTOR || v0.opcode == PSO2_KIL) return false;
    const auto same = [&](const PSO2Instruction* i) {
      return i != &v0 && i->opcode == v0.opcode && !i->outputs && i->unitIndex == v0.unitIndex &&
             i->inputInfo == v0.inputInfo && i->writeControl == v0.writeControl && i->flags == v0.flags &&
             std::ranges::equal(i->source, v0.source) && std::ranges::equal(i->constantRef, v0.constantRef) &&
             std::ranges::equal(i->select, v0.select) && std::ranges::equal(i->modifier, v0.modifier);
    };
    const auto found = std::ranges::find_if(order_, same);
    if (found == order_.end() || !takeReaders(**found, {&v0, *found})) return false;
    allReaders(**found, [&](PSO2Instruction& reader) {
      readInstead(reader, **found, v0);
      return true;
    });
    return true;
  }

  // Whoever reads a move reads its source, and its output goes to who computed it.
  bool PSO2ApplyMovePropagation(PSO2Instruction& v0) {
    const int moved = PSO2IMOVInput(&v0);
    if (moved < 0 || hasStage(v0) || pso2UsesPresub(v0) || (moved < 2 && v0.modifier[1 - moved])) return false;
    const Operand x = operandOf(v0, static_cast<unsigned>(moved));
    const bool replicates = x.reads(PSO2_REPLICATE);
    if (x.modifier || (!replicates && !x.reads(PSO2_XYZ))) return false;
    PSO2Instruction* p = x.producer;
    const unsigned shown = pso2ResultChannels({.outputs = v0.outputs});
    if (shown && (!p || !isPso2Alu(*p) || p->outputs || shown & ~pso2WriteMask(*p) ||
                  (replicates && shown != pso2ChannelsOf(x.select))))
      return false;
    const auto canRead = [&](const PSO2Instruction& reader) {
      if (reader.opcode == PSO2_COLLECTOR) return true;
      if (isPso2Texture(reader)) return p && !replicates;
      for (unsigned slot = 0; slot < 2; ++slot)
        if (replicates && pso2Has(reader, slot) && reader.source[slot] == &v0 && pso2IsPresubInput(reader, slot))
          return false;
      return true;
    };
    if (!allReaders(v0, canRead) || !takeReaders(v0, {&v0, p})) return false;
    allReaders(v0, [&](PSO2Instruction& reader) {
      for (unsigned slot = 0; slot < 4; ++slot) {
        if (!pso2Has(reader, slot) || reader.source[slot] != &v0) continue;
        if (p)
          pso2SetSource(reader, slot, p);
        else
          pso2SetConstant(reader, slot, x.constant);
        for (std::uint32_t& select : reader.select)
          if (replicates && reader.opcode != PSO2_COLLECTOR && pso2SlotOf(select) == static_cast<int>(slot))
            select = (select & ~pso2ReadMask) | (x.select & pso2ReadMask);
      }
      return true;
    });
    if (shown) {
      p->outputs = v0.outputs;
      p->target = v0.target;
    }
    return true;
  }

  // x times a power of two needs no factor.
  bool PSO2ApplyConstantShift(PSO2Instruction& v0) {
    if (!isPlainMad(v0) || v0.select[2] != pso2Zero) return false;
    for (unsigned k = 0; k < 2; ++k) {
      Operand x = operandOf(v0, 1 - k);
      int shift;
      const int sign = v0.modifier[k] & NEUTRAL_ABSOLUTE ? 0 : PSO2IConstantShifts(&c_, &v0, k, &shift);
      if (!sign || !x.producer || operandOf(v0, k).is(pso2One)) continue;
      const int total = shift + PSO2IOutputShifts(&v0);
      if (total < -3 || total > 3 || !take({&v0})) return false;
      if ((sign < 0) != (v0.modifier[k] == NEUTRAL_NEGATE)) x.modifier ^= NEUTRAL_NEGATE;
      setOperands(v0, {x, inlineOperand(pso2One), inlineOperand(pso2Zero)});
      setShift(v0, total);
      return true;
    }
    return false;
  }

  // With something to add, whoever computed x can still scale it.
  bool PSO2ApplyConstantShiftToProducer(PSO2Instruction& v0) {
    if (!isPlainMad(v0) || v0.select[2] == pso2Zero) return false;
    for (unsigned k = 0; k < 2; ++k) {
      Operand x = operandOf(v0, 1 - k);
      const Operand addend = operandOf(v0, 2);
      int shift;
      const int sign = v0.modifier[k] & NEUTRAL_ABSOLUTE ? 0 : PSO2IConstantShifts(&c_, &v0, k, &shift);
      if (!sign || operandOf(v0, k).is(pso2One) || !isFolded(x.producer) || clamps(*x.producer)) continue;
      const int total = shift + PSO2IOutputShifts(x.producer);
      if (x.producer == addend.producer || total < -3 || total > 3 || !take({&v0, x.producer})) return false;
      if ((sign < 0) != (v0.modifier[k] == NEUTRAL_NEGATE)) x.modifier ^= NEUTRAL_NEGATE;
      setOperands(v0, {x, inlineOperand(pso2One), addend});
      setShift(*x.producer, total);
      return true;
    }
    return false;
  }

  // Every reader multiplies by the same power of two.
  bool PSO2ApplyConsumerShift(PSO2Instruction& v0) {
    if (!isPso2Alu(v0) || v0.outputs || clamps(v0) || !v0.successors) return false;
    int common = 0;
    const auto factor = [&](const PSO2Instruction& reader, int& shift) {
      for (unsigned k = 0; k < 2; ++k)
        if (operandOf(reader, 1 - k).producer == &v0 && operandOf(reader, k).producer != &v0 &&
            operandOf(reader, 2).producer != &v0 && !reader.modifier[k] &&
            PSO2IConstantShifts(&c_, &reader, k, &shift) == 1)
          return static_cast<int>(k);
      return -1;
    };
    const auto agrees = [&](const PSO2Instruction& reader) {
      int shift;
      if (!isPlainMad(reader) || factor(reader, shift) < 0 || !shift || (common && common != shift)) return false;
      common = shift;
      return true;
    };
    if (!allReaders(v0, agrees)) return false;
    const int total = common + PSO2IOutputShifts(&v0);
    if (total < -3 || total > 3 || !takeReaders(v0, {&v0})) return false;
    allReaders(v0, [&](PSO2Instruction& reader) {
      int shift;
      const auto k = static_cast<unsigned>(factor(reader, shift));
      setOperands(reader, {operandOf(reader, 1 - k), inlineOperand(pso2One), operandOf(reader, 2)});
      return true;
    });
    setShift(v0, total);
    return true;
  }

  // A dot product of which one reader wants twice as much, as reflections do.
  bool PSO2ApplyDotProductScale(PSO2Instruction& v0) {
    if (v0.opcode != PSO2_DP3 || hasStage(v0) || v0.outputs || PSO2ISuccessorCount(&v0) != 2) return false;
    PSO2Instruction *v1 = v0.successors->instruction, *v2 = v0.successors->next->instruction;
    if (PSO2IOutputShifts(v1) != 1) std::swap(v1, v2);
    if (PSO2IMOVInput(v1) != 0 || PSO2IOutputShifts(v1) != 1 || clamps(*v1) || v1->outputs || pso2UsesPresub(*v1) ||
        v1->modifier[0] || v1->modifier[1] ||
        (!operandOf(*v1, 0).reads(PSO2_REPLICATE) && !operandOf(*v1, 0).reads(PSO2_XYZ)))
      return false;
    if (!isPlainMad(*v2) || operandOf(*v2, 0).producer != &v0 || v2->select[1] != pso2One ||
        operandOf(*v2, 2).producer == &v0 || !takeReaders(*v1, {&v0, v1, v2}))
      return false;
    v2->select[1] = pso2Half;
    setShift(v0, 1);
    v1->writeControl &= ~7u;  // a move now, which goes in the next round
    return true;
  }

  // r = a b; s = r + c.
  bool PSO2ApplyAddFold(PSO2Instruction& v0) {
    if (!isPlainMad(v0)) return false;
    unsigned one = 0;
    while (one < 2 && (v0.select[one] != pso2One || v0.modifier[one])) ++one;
    if (one == 2) return false;
    const Operand terms[] = {operandOf(v0, 1 - one), operandOf(v0, 2)};
    for (unsigned t = 0; t < 2; ++t) {
      const Operand &product = terms[t], &addend = terms[1 - t];
      PSO2Instruction *v1 = product.producer, *v2 = addend.producer;
      if (!isFolded(v1) || v1 == v2 || !isPlainMad(*v1) || v1->select[2] != pso2Zero || clamps(*v1)) continue;
      Operand a = operandOf(*v1, 0), b = operandOf(*v1, 1);
      if (!compose(a, product) || !compose(b, product)) continue;
      const int shift = PSO2IOutputShifts(v1);
      if (shift && (hasStage(v0) || !isFolded(v2) || hasStage(*v2))) continue;
      if (!take({&v0, v1, shift ? v2 : nullptr})) return false;
      if (product.modifier & NEUTRAL_ABSOLUTE) a.modifier = b.modifier = NEUTRAL_ABSOLUTE;
      a.modifier ^= product.modifier & NEUTRAL_NEGATE;
      setOperands(v0, {a, b, addend});
      if (shift) {
        setShift(v0, shift);
        setShift(*v2, -shift);
      }
      return true;
    }
    return false;
  }

  // (a - c) b + c: the presubtract unit makes the difference.
  bool PSO2ApplyLerpPresubtract(PSO2Instruction& v0) {
    const Operand c = operandOf(v0, 2);
    if (!isPlainMad(v0) || !c.reads(PSO2_XYZ) || c.modifier) return false;
    for (unsigned d = 0; d < 2; ++d) {
      const Operand difference = operandOf(v0, d), b = operandOf(v0, 1 - d);
      PSO2Instruction* v1 = difference.producer;
      if (!isFolded(v1) || !isPlainMad(*v1) || hasStage(*v1) || !difference.reads(PSO2_XYZ) || difference.modifier ||
          b.producer == v1)
        continue;
      const Operand a = operandOf(*v1, 0), minus = operandOf(*v1, 2);
      if (v1->select[1] != pso2One || v1->modifier[1] || !a.reads(PSO2_XYZ) || a.modifier || !minus.reads(PSO2_XYZ) ||
          minus.modifier != NEUTRAL_NEGATE || minus.producer != c.producer || minus.constant != c.constant)
        continue;
      if (!take({&v0, v1})) return false;
      setOperands(v0, {{difference.select | pso2Presub, 0, nullptr, 0}, b, c}, {c, a}, NEUTRAL_B_MINUS_A);
      return true;
    }
    return false;
  }

  // a b + (1 - a b) c is (1 - c) a b + c.
  bool PSO2ApplyBlendPresubtract(PSO2Instruction& v0) {
    if (!isPlainMad(v0) || hasStage(v0) || v0.select[2] != pso2One || v0.modifier[2] || !isFolded(&v0)) return false;
    Operand a = operandOf(v0, 0), b = operandOf(v0, 1);
    if (!a.reads(PSO2_XYZ) || !b.reads(PSO2_XYZ) || (a.modifier ^ b.modifier) != NEUTRAL_NEGATE ||
        (a.modifier | b.modifier) != NEUTRAL_NEGATE)
      return false;
    a.modifier = b.modifier = 0;
    PSO2Instruction& v3 = *v0.successors->instruction;
    if (!isPlainMad(v3) || hasStage(v3) || v3.select[2] != pso2Zero || !isFolded(&v3)) return false;
    const unsigned first = operandOf(v3, 0).producer == &v0 ? 0 : 1;
    const Operand rest = operandOf(v3, first), c = operandOf(v3, 1 - first);
    if (!rest.reads(PSO2_XYZ) || rest.modifier || !c.reads(PSO2_XYZ) || c.modifier || c.producer == &v0) return false;
    PSO2Instruction& v5 = *v3.successors->instruction;
    if (!isPlainMad(v5) || operandOf(v5, 2) != resultOf(v3, rest)) return false;
    const Operand a5 = operandOf(v5, 0), b5 = operandOf(v5, 1);
    if (!((a5 == a && b5 == b) || (a5 == b && b5 == a)) || !take({&v0, &v3, &v5})) return false;
    setOperands(v0, {a, b, inlineOperand(pso2Zero)});
    setOperands(v5, {{c.select | pso2Presub, 0, nullptr, 0}, resultOf(v0, rest), c}, {c}, NEUTRAL_1_MINUS_A);
    return true;
  }

  // A gather whose only reader turns it makes it the right way round.
  bool PSO2ApplyGatherRotation(PSO2Instruction& v0) {
    if (v0.opcode != PSO2_GATHER || PSO2ISuccessorCount(&v0) != 1 || pso2SlotOf(v0.select[3]) >= 0) return false;
    PSO2Instruction& v1 = *v0.successors->instruction;
    std::uint32_t arrangement = 0;
    for (unsigned s = 0; s < 3; ++s) {
      if (operandOf(v1, s).producer != &v0) continue;
      const std::uint32_t found = pso2ArrangementOf(v1.select[s]);
      if ((found != PSO2_YZX && found != PSO2_ZXY) || (arrangement && arrangement != found)) return false;
      arrangement = found;
    }
    for (unsigned slot = 0; slot < 2; ++slot)
      if (pso2Has(v1, slot) && v1.source[slot] == &v0 && pso2IsPresubInput(v1, slot)) return false;
    if (!arrangement || !take({&v0, &v1})) return false;
    const PSO2Instruction before = v0;
    std::uint32_t made = 0;
    for (unsigned c = 0; c < 3; ++c) {
      const unsigned from = (c + arrangement) % 3;
      pso2ClearSlot(v0, c);
      v0.select[c] = before.select[from];
      if (pso2SlotOf(before.select[from]) < 0) continue;
      v0.select[c] = (before.select[from] & ~15u) | 1u << c;
      if (pso2Has(before, from))
        pso2SetSource(v0, c, before.source[from]);
      else
        pso2SetConstant(v0, c, before.constantRef[from]);
      made |= 1u << c;
    }
    pso2SetWriteMask(v0, made);
    for (unsigned s = 0; s < 3; ++s)
      if (operandOf(v1, s).producer == &v0) v1.select[s] = (v1.select[s] & ~pso2ReadMask) | pso2Read(made, PSO2_XYZ);
    return true;
  }

  // (x k1) k2 is x (k1 k2), and a product of numbers finds a place more easily than one of vectors.
  bool PSO2ApplyConstantProduct(PSO2Instruction& v0) {
    const auto isNumber = [](const Operand& o) {
      return o.constant && o.reads(PSO2_REPLICATE) && !(o.modifier & NEUTRAL_ABSOLUTE);
    };
    if (!isPlainMad(v0)) return false;
    for (unsigned k = 0; k < 2; ++k) {
      const Operand k2 = operandOf(v0, k), inner = operandOf(v0, 1 - k);
      PSO2Instruction* v1 = inner.producer;
      if (!isNumber(k2) || !inner.reads(PSO2_XYZ) || inner.modifier & NEUTRAL_ABSOLUTE || !isFolded(v1) ||
          !isPlainMad(*v1) || v1->select[2] != pso2Zero || clamps(*v1) || operandOf(v0, 2).producer == v1)
        continue;
      for (unsigned n = 0; n < 2; ++n) {
        const Operand k1 = operandOf(*v1, n);
        Operand x = operandOf(*v1, 1 - n);
        if (!isNumber(k1) || !x.producer || !x.reads(PSO2_XYZ)) continue;
        if (!compose(x, inner) || !take({&v0, v1})) return false;
        x.modifier ^= inner.modifier;
        const Operand addend = operandOf(v0, 2);
        setOperands(*v1, {k1, k2, inlineOperand(pso2Zero)});
        pso2SetWriteMask(*v1, 1);
        setOperands(v0, {x, {pso2Replicate(0), 0, v1, 0}, addend});
        return true;
      }
    }
    return false;
  }

  // 1 - 2x and 1 - x: every reader's presubtract unit can do it.
  bool PSO2ApplyNegatedScale(PSO2Instruction& v0) {
    if (!isPlainMad(v0) || hasStage(v0) || v0.outputs || v0.select[2] != pso2One || v0.modifier[2]) return false;
    for (unsigned k = 0; k < 2; ++k) {
      const Operand x = operandOf(v0, 1 - k);
      int shift;
      const int sign = v0.modifier[k] & NEUTRAL_ABSOLUTE ? 0 : PSO2IConstantShifts(&c_, &v0, k, &shift);
      if (!sign || shift < 0 || shift > 1 || !x.reads(PSO2_XYZ) || x.modifier & NEUTRAL_ABSOLUTE) continue;
      if ((sign < 0) == ((v0.modifier[k] ^ x.modifier) == NEUTRAL_NEGATE)) continue;  // 1 + x
      const auto canRead = [&](const PSO2Instruction& reader) {
        if (!isPso2Alu(reader) || pso2UsesPresub(reader)) return false;
        for (unsigned s = 0; s < 3; ++s)
          if (const Operand o = operandOf(reader, s); o.producer == &v0 && !o.reads(PSO2_XYZ)) return false;
        return true;
      };
      if (!allReaders(v0, canRead) || !takeReaders(v0, {&v0})) return false;
      allReaders(v0, [&](PSO2Instruction& reader) {
        Operand o[3];
        for (unsigned s = 0; s < 3; ++s) {
          o[s] = operandOf(reader, s);
          if (o[s].producer == &v0) o[s] = {o[s].select | pso2Presub, o[s].modifier, nullptr, 0};
        }
        setOperands(reader, {o[0], o[1], o[2]}, {x}, shift ? NEUTRAL_1_MINUS_2A : NEUTRAL_1_MINUS_A);
        return true;
      });
      return true;
    }
    return false;
  }

  PSO2Context& c_;
  std::vector<PSO2Instruction*> order_;
};

}  // namespace

int PSO2TemplateTransformOptimiser(PSO2Context* context) {
  constexpr int rounds = 50;
  for (int i = 0; i < rounds; ++i) {
    if (!PSO2CreateSuccessorList(context)) return 0;
    if (!Templates(context).round()) break;
  }
  return 1;
}
