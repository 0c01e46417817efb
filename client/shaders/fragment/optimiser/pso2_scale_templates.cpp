// Templates for factors that are powers of two, which output scales can replace, and for 1 - x and 1 - 2x, which the
// presubtract unit can compute.
#include <cmath>

#include "client/shaders/fragment/optimiser/pso2_templates.h"

namespace {

bool isPlainMad(const PSO2Instruction& i) { return i.opcode == PSO2_MAD && !PSO2ISrcp(&i); }
bool isDirect(std::uint32_t select) { return pso2Direct >> pso2ArrangementOf(select) & 1; }
// Does it have a single reader, so that it can be changed for that one?
bool isFolded(const PSO2Instruction* i) {
  return i && isPso2Alu(*i) && !PSO2IIsALUOutputInstruction(i) && PSO2IUsedOnce(i);
}

// Is factor `k` a constant power of two? `negative`: its sign, including the modifier.
bool isPowerFactor(const PSO2Context* c, const PSO2Instruction& i, unsigned k, int& shift, bool& negative) {
  if (i.modifier[k] & NEUTRAL_ABSOLUTE) return false;
  const int sign = PSO2IConstantShifts(c, &i, k, &shift);
  negative = (sign < 0) != (i.modifier[k] == NEUTRAL_NEGATE);
  return sign;
}

// Removes factor `k`; the other one gets its sign.
void dropFactor(PSO2Instruction& i, unsigned k, bool negative, std::uint32_t constant = pso2One) {
  PSO2IClearSelInput(&i, k);
  i.select[k] = constant;
  i.modifier[k] = 0;
  if (negative) i.modifier[1 - k] ^= NEUTRAL_NEGATE;
}

// ---- x times a power of two ----------------------------------------------------------------------------------------

void PSO2ApplyConstantShift(PSO2Context*, const PSO2TemplateMatch& m) {
  // The smallest output scale is 1/8. For 1/16, the constant 0.5 remains as a factor.
  const bool half = m.shift < -3;
  dropFactor(*m.bound[0], m.order[0][0], m.negates, half ? pso2Half : pso2One);
  pso2SetShift(*m.bound[0], half ? -3 : m.shift);
}
void PSO2ApplyConstantShiftToProducer(PSO2Context*, const PSO2TemplateMatch& m) {
  dropFactor(*m.bound[0], m.order[0][0], m.negates);
  pso2SetShift(*m.bound[1], m.shift);
}

// Index of the factor by which the reader multiplies `v0`, if that is a power of two; otherwise -1.
int powerOf(const PSO2Context* c, const PSO2Instruction& reader, const PSO2Instruction& v0, int& shift,
            bool& negative) {
  for (unsigned k = 0; k < 2; ++k)
    if (pso2ProducerOf(reader, 1 - k) == &v0 && pso2ReadsOnce(reader, v0) &&
        isPowerFactor(c, reader, k, shift, negative))
      return static_cast<int>(k);
  return -1;
}
// If the reader adds nothing, its own output scale can be moved to the producer too.
int ownShift(const PSO2Instruction& reader) { return reader.select[2] == pso2Zero ? PSO2IOutputShifts(&reader) : 0; }

void PSO2ApplyConsumerShift(PSO2Context* c, const PSO2TemplateMatch& m) {
  pso2ForReaders(*m.bound[0], [&](PSO2Instruction& reader) {
    int shift;
    bool negative;
    const int k = powerOf(c, reader, *m.bound[0], shift, negative);
    if (ownShift(reader)) pso2SetShift(reader, 0);
    dropFactor(reader, static_cast<unsigned>(k), negative);
  });
  pso2SetShift(*m.bound[0], m.shift);
}

// ---- 1 - 2x and 1 - x ----------------------------------------------------------------------------------------------

void applyNegatedScale(PSO2Context*, const PSO2TemplateMatch& m) {
  const PSO2Instruction& v0 = *m.bound[0];
  const auto x = static_cast<unsigned>(PSO2ISrcInput(&v0, m.order[0][0]));
  const std::uint32_t read = v0.select[m.order[0][0]];
  pso2ForReaders(v0, [&](PSO2Instruction& reader) {
    // The presubtract unit reads slot 0: moves the old result there, and then replaces it by x.
    int slot = -1;
    for (unsigned s = 0; s < 3; ++s) {
      if (pso2ProducerOf(reader, s) != &v0) continue;
      const int found = PSO2ISrcInput(&reader, s);
      if (slot < 0)
        slot = found;
      else if (found != slot)
        PSO2ISelRemap(&reader, static_cast<unsigned>(found), static_cast<unsigned>(slot));
    }
    PSO2ISrcSwap(&reader, static_cast<unsigned>(slot), 0);
    for (unsigned s = 0; s < 3; ++s) {
      if (PSO2ISrcInput(&reader, s) != 0) continue;
      const std::uint32_t part = pso2ArrangementOf(read) == PSO2_REPLICATE ? read : reader.select[s];
      reader.select[s] = (reader.select[s] & ~(15u | pso2ReadMask)) | (part & pso2ReadMask) | pso2Presub;
    }
    if (pso2Has(v0, x))
      pso2SetSource(reader, 0, v0.source[x]);
    else
      pso2SetConstant(reader, 0, v0.constantRef[x]);
    reader.flags |=
        static_cast<std::uint8_t>((pso2ChannelsOf(read) & 8 ? pso2AlphaPresub : pso2RgbPresub) | m.shift << 4);
  });
}

void applyShiftSwap(PSO2Context*, const PSO2TemplateMatch& m) {
  pso2SetShift(*m.bound[2], PSO2IOutputShifts(m.bound[1]));
  pso2SetShift(*m.bound[1], 0);
}

}  // namespace

// Product with a power of two. Without an addend, the output scale replaces the factor; otherwise, the instruction that
// computes x can be scaled.
bool PSO2MatchConstantShift(PSO2Context* c, PSO2Instruction* i, PSO2TemplateMatch& m) {
  if (!isPlainMad(*i)) return false;
  for (unsigned k = 0; k < 2; ++k) {
    PSO2Instruction* x = pso2ProducerOf(*i, 1 - k);
    if (!x || i->select[k] == pso2One || !isPowerFactor(c, *i, k, m.shift, m.negates)) continue;
    m.order[0][0] = static_cast<std::uint8_t>(k);
    if (i->select[2] == pso2Zero) {
      m.shift += PSO2IOutputShifts(i);
      m.rewrite = PSO2ApplyConstantShift;
      m.score = 999;
      return m.shift <= 3 && m.shift >= (i->select[k] == pso2Half ? -3 : -4);
    }
    if (!isFolded(x) || pso2Clamps(*x) || !pso2ReadsOnce(*i, *x)) return false;
    m.bound[1] = x;
    m.changed |= 2;
    m.shift += PSO2IOutputShifts(x);
    m.rewrite = PSO2ApplyConstantShiftToProducer;
    m.score = 800;
    return pso2CanShift(m.shift);
  }
  return false;
}

// All readers multiply by the same power of two: the instruction can scale its result instead.
bool PSO2MatchConsumerShift(PSO2Context* c, PSO2Instruction* i, PSO2TemplateMatch& m) {
  if (!isPso2Alu(*i) || PSO2IIsALUOutputInstruction(i) || pso2Clamps(*i) || !i->successors) return false;
  int common = 0;
  m.score = PSO2IUsedOnce(i) ? 10 : 300;
  const bool agree = pso2AllReaders(*i, [&](const PSO2Instruction& reader) {
    int shift;
    bool negative;
    if (!isPlainMad(reader) || pso2Clamps(reader) || powerOf(c, reader, *i, shift, negative) < 0) return false;
    shift += ownShift(reader);
    if (!shift || (common && common != shift)) return false;
    common = shift;
    if (m.score < 10000) m.score *= 2;
    return true;
  });
  m.readersOf = i;
  m.rewrite = PSO2ApplyConsumerShift;
  m.shift = common + PSO2IOutputShifts(i);
  return agree && pso2CanShift(m.shift);
}

// 1 - x or 1 - 2x, which the presubtract units of all readers can compute.
bool PSO2MatchNegatedScale(PSO2Context* c, PSO2Instruction* i, PSO2TemplateMatch& m) {
  if (!isPlainMad(*i) || PSO2IIsALUOutputInstruction(i) || PSO2IOutputModifiers(i) || i->select[2] != pso2One ||
      i->modifier[2])
    return false;
  for (const float scale : {2.0f, -2.0f, 1.0f, -1.0f}) {
    const int k = PSO2IFindConstantValue(c, i, scale);
    if (k < 0 || k > 1 || (i->modifier[0] | i->modifier[1]) & NEUTRAL_ABSOLUTE) continue;
    const auto x = static_cast<unsigned>(1 - k);
    if (PSO2ISrcInput(i, x) < 0 || !isDirect(i->select[x])) continue;
    if ((scale < 0) == (i->modifier[0] != i->modifier[1])) continue;  // 1 + x
    m.readersOf = i;
    m.order[0][0] = static_cast<std::uint8_t>(x);
    m.shift = std::fabs(scale) == 2 ? NEUTRAL_1_MINUS_2A : NEUTRAL_1_MINUS_A;
    m.rewrite = applyNegatedScale;
    const PSO2Instruction* producer = pso2ProducerOf(*i, x);
    m.score = (PSO2IUsedOnce(i) ? 100 : 50) * (producer && isPso2Alu(*producer) ? 1 : 5);
    return pso2AllReaders(*i, [&](const PSO2Instruction& reader) {
      if (!isPso2Alu(reader) || PSO2ISrcp(&reader)) return false;
      for (unsigned s = 0; s < 3; ++s)
        if (pso2ProducerOf(reader, s) == i && !isDirect(reader.select[s])) return false;
      return true;
    });
  }
  return false;
}

// A product in which one factor is a scaled move: the instruction that computes the other factor can apply the scale
// instead, and the move becomes redundant.
bool PSO2MatchShiftSwap(PSO2Context*, PSO2Instruction* i, PSO2TemplateMatch& m) {
  if (!isPlainMad(*i)) return false;
  for (unsigned k = 0; k < 2; ++k) {
    PSO2Instruction *p = pso2ProducerOf(*i, k), *q = pso2ProducerOf(*i, 1 - k);
    if (p == q || !isFolded(p) || !isFolded(q) || pso2Clamps(*p) || pso2Clamps(*q) || !pso2ReadsOnce(*i, *p) ||
        !pso2ReadsOnce(*i, *q))
      continue;
    if (PSO2IMOVInput(p) < 0 || !PSO2IOutputShifts(p) || PSO2IMOVInput(q) >= 0 || PSO2IOutputShifts(q)) continue;
    m.bound[1] = p;
    m.bound[2] = q;
    m.changed |= 6;
    m.rewrite = applyShiftSwap;
    m.score = 10;
    return true;
  }
  return false;
}
