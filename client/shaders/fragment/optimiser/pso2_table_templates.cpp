// Templates that are rows of a table: patterns and rewrites.
#include <algorithm>
#include <utility>

#include "client/shaders/fragment/optimiser/pso2_templates.h"

namespace {

// Combines two selects: `outer` selects from the result of an instruction that reads `select`.
void readThrough(std::uint32_t& select, std::uint32_t outer) {
  if (isPso2Constant(select)) return;
  if (pso2ArrangementOf(outer) == PSO2_REPLICATE)
    select = (select & ~pso2ReadMask) | pso2Read(pso2ChannelsFor(select, pso2ChannelsOf(outer)), PSO2_REPLICATE);
  else if (pso2ArrangementOf(select) != PSO2_REPLICATE)
    pso2Narrow(select, pso2ChannelsOf(outer));
}

void readPresub(PSO2Instruction& i, unsigned operand, std::uint32_t read, NeutralPresub operation) {
  i.select[operand] = (read & pso2ReadMask) | pso2Presub;
  i.modifier[operand] = 0;
  i.flags |= static_cast<std::uint8_t>((pso2ChannelsOf(read) & 8 ? pso2AlphaPresub : pso2RgbPresub) | operation << 4);
}

// Moves the addend of a sum to the last operand, so that a factor applies only to the other term.
void moveAddendLast(PSO2Instruction& sum, unsigned addend) {
  std::swap(sum.select[addend], sum.select[2]);
  std::swap(sum.modifier[addend], sum.modifier[2]);
}

// ---- Moves: readers use the source, and the instruction that computes it writes the output -------------------------

bool PSO2CheckMovePropagation(PSO2Context*, PSO2TemplateMatch& m) {
  const PSO2Instruction &v0 = *m.bound[0], *p = m.bound[1];
  const std::uint32_t moved = v0.select[PSO2IMOVInput(&v0)];
  const bool replicates = pso2ArrangementOf(moved) == PSO2_REPLICATE;
  const unsigned shown = pso2ResultChannels({.outputs = v0.outputs});
  if (shown) {
    if (!p || !isPso2Alu(*p) || PSO2IIsALUOutputInstruction(p) || shown & ~pso2WriteMask(*p) ||
        (replicates && shown != pso2ChannelsOf(moved)))
      return false;
    m.changed |= 2;
  }
  m.readersOf = &v0;
  return pso2AllReaders(v0, [&](const PSO2Instruction& reader) {
    if (reader.opcode == PSO2_COLLECTOR) return true;
    if (isPso2Texture(reader)) return p && !replicates;
    for (unsigned slot = 0; slot < 2; ++slot)
      if (replicates && pso2Has(reader, slot) && reader.source[slot] == &v0 && PSO2ISrcpSrcinput(&reader, slot))
        return false;
    return true;
  });
}
void PSO2ApplyMovePropagation(PSO2Context*, const PSO2TemplateMatch& m) {
  const PSO2Instruction& move = *m.bound[0];
  PSO2Instruction* p = m.bound[1];
  const std::uint32_t moved = move.select[PSO2IMOVInput(&move)];
  pso2ForReaders(move, [&](PSO2Instruction& reader) {
    for (unsigned slot = 0; slot < 4; ++slot) {
      if (!pso2Has(reader, slot) || reader.source[slot] != &move) continue;
      if (p)
        pso2SetSource(reader, slot, p);
      else
        pso2SetConstant(reader, slot, m.constant[1]);
      if (pso2ArrangementOf(moved) != PSO2_REPLICATE || reader.opcode == PSO2_COLLECTOR) continue;
      for (unsigned s = 0; s < 4; ++s)
        if (PSO2ISrcInput(&reader, s) == static_cast<int>(slot))
          reader.select[s] = (reader.select[s] & ~pso2ReadMask) | (moved & pso2ReadMask);
    }
  });
  if (!PSO2IIsALUOutputInstruction(&move)) return;
  p->outputs = move.outputs;
  p->target = move.target;
}

// ---- Common subexpressions -----------------------------------------------------------------------------------------

bool PSO2CheckDuplicate(PSO2Context* context, PSO2TemplateMatch& m) {
  const PSO2Instruction& v0 = *m.bound[0];
  const auto isSame = [&](const PSO2Instruction& i) {
    return &i != &v0 && i.opcode == v0.opcode && !i.outputs && i.unitIndex == v0.unitIndex &&
           i.inputInfo == v0.inputInfo && i.writeControl == v0.writeControl && i.flags == v0.flags &&
           std::ranges::equal(i.source, v0.source) && std::ranges::equal(i.constantRef, v0.constantRef) &&
           std::ranges::equal(i.select, v0.select) && std::ranges::equal(i.modifier, v0.modifier);
  };
  const auto take = [&](PSO2Instruction& i) {
    if (!isSame(i)) return true;
    m.readersOf = m.bound[1] = &i;
    m.changed |= 2;
    return false;
  };
  // An instruction that computes the same reads the same sources: the readers of one source are enough to search.
  for (unsigned slot = 0; slot < 4; ++slot)
    if (pso2Has(v0, slot)) return !pso2AllReaders(*v0.source[slot], take);
  for (std::int32_t i = 0; i < context->instructionCount; ++i)
    if (context->instructions[i].marks & PSO2_WALKED && !take(context->instructions[i])) return true;
  return false;
}
void PSO2ApplyDuplicate(PSO2Context*, const PSO2TemplateMatch& m) {
  pso2ForReaders(*m.bound[1], [&](PSO2Instruction& reader) {
    for (unsigned slot = 0; slot < 4; ++slot)
      if (pso2Has(reader, slot) && reader.source[slot] == m.bound[1]) reader.source[slot] = m.bound[0];
  });
}

// ---- r = a b; s = r + c --------------------------------------------------------------------------------------------

void PSO2ApplyAddFold(PSO2Context*, const PSO2TemplateMatch& m) {
  PSO2Instruction &v0 = *m.bound[0], &v1 = *m.bound[1];
  const auto& [product, one, addend] = m.order[0];
  const std::uint32_t read = v0.select[product];
  const std::uint8_t modifier = v0.modifier[product];
  PSO2IClearSelInput(&v0, product);
  PSO2IClearSelInput(&v0, one);
  moveAddendLast(v0, addend);
  for (unsigned factor = 0; factor < 2; ++factor) {
    PSO2ICopySelInput(&v1, factor, &v0, factor);
    readThrough(v0.select[factor], read);
    if (modifier & NEUTRAL_ABSOLUTE) v0.modifier[factor] = NEUTRAL_ABSOLUTE;
  }
  v0.modifier[0] ^= modifier & NEUTRAL_NEGATE;
  const int shift = PSO2IOutputShifts(&v1);
  if (!shift) return;
  // The whole sum is scaled now, so the other term is scaled inversely.
  pso2SetShift(v0, shift);
  pso2SetShift(*m.bound[2], -shift);
}

// ---- Presubtract unit ----------------------------------------------------------------------------------------------

// (a - c) b + c: the presubtract unit computes the difference of slots 1 and 0 for each channel. So scalars must be in
// the same channel, and it must not be up to the scheduler which one that is.
bool PSO2CheckLerpPresubtract(PSO2Context*, PSO2TemplateMatch& m) {
  const PSO2Instruction &v0 = *m.bound[0], &v1 = *m.bound[1];
  const std::uint32_t a = v1.select[m.order[1][0]] & pso2ReadMask;
  const bool isNumber = pso2ArrangementOf(v0.select[m.order[0][0]]) == PSO2_REPLICATE;
  for (const std::uint32_t c : {v0.select[m.order[0][2]], v1.select[m.order[1][2]]})
    if (isNumber ? (c & pso2ReadMask) != a : pso2ArrangementOf(c) != PSO2_XYZ) return false;
  if (!isNumber) return pso2ArrangementOf(a) == PSO2_XYZ;
  const auto isVector = [](const PSO2Instruction* i) { return !i || !PSO2IScalarDestination(i); };
  return pso2ArrangementOf(a) == PSO2_REPLICATE && isVector(m.bound[2]) && isVector(m.bound[3]);
}
void PSO2ApplyLerpPresubtract(PSO2Context*, const PSO2TemplateMatch& m) {
  PSO2Instruction& v0 = *m.bound[0];
  const auto& [difference, factor, c] = m.order[0];
  const std::uint32_t a = m.bound[1]->select[m.order[1][0]], before = v0.select[difference];
  PSO2IClearSelInput(&v0, difference);
  PSO2ISrcSwap(&v0, static_cast<unsigned>(PSO2ISrcInput(&v0, c)), 0);
  if (PSO2ISrcInput(&v0, factor) == 1) PSO2ISrcSwap(&v0, 1, static_cast<unsigned>(PSO2IFindFreeSrcInput(&v0)));
  PSO2ICopySelInput(m.bound[1], m.order[1][0], &v0, difference);
  readPresub(v0, difference, pso2ArrangementOf(before) == PSO2_REPLICATE ? a : before, NEUTRAL_B_MINUS_A);
}

// a b + (1 - a b) c is (1 - c) a b + c.
void PSO2ApplyBlendPresubtract(PSO2Context*, const PSO2TemplateMatch& m) {
  PSO2Instruction &v0 = *m.bound[0], &v3 = *m.bound[3], &v5 = *m.bound[5];
  v0.modifier[m.order[0][1]] = 0;
  v0.select[2] = pso2Zero;
  const auto& [rest, c, zero] = m.order[1];
  for (unsigned s = 0; s < 3; ++s) PSO2IClearSelInput(&v5, s);
  PSO2ICopySelInput(&v3, c, &v5, 2);  // into slot 0, which the presubtract unit reads
  PSO2ICopySelInput(&v3, rest, &v5, 1);
  readPresub(v5, 0, v3.select[c], NEUTRAL_1_MINUS_A);
}

// ---- Dot products that one reader doubles, as in reflections -------------------------------------------------------

void PSO2ApplyDotProductScale(PSO2Context*, const PSO2TemplateMatch& m) {
  pso2SetShift(*m.bound[0], 1);
  const auto& [dot, one, addend] = m.order[2];
  moveAddendLast(*m.bound[2], addend);
  m.bound[2]->select[one] = pso2Half;
  pso2SetShift(*m.bound[1], 0);  // a move now, which the next round removes
}

// ---- Gathers whose only reader rotates them ------------------------------------------------------------------------

bool PSO2CheckGatherRotation(PSO2Context*, PSO2TemplateMatch& m) {
  const PSO2Instruction& v0 = *m.bound[0];
  PSO2Instruction& v1 = *v0.successors->instruction;
  if (PSO2ISrcInput(&v0, 3) >= 0 || PSO2ISrcp(&v1)) return false;
  std::uint32_t arrangement = 0;
  for (unsigned s = 0; s < 3; ++s) {
    if (pso2ProducerOf(v1, s) != &v0) continue;
    const std::uint32_t found = pso2ArrangementOf(v1.select[s]);
    if ((found != PSO2_YZX && found != PSO2_ZXY) || (arrangement && arrangement != found)) return false;
    arrangement = found;
  }
  m.bound[1] = &v1;
  m.changed |= 2;
  m.shift = static_cast<std::int32_t>(arrangement);  // rotation, in positions
  return arrangement;
}
void PSO2ApplyGatherRotation(PSO2Context*, const PSO2TemplateMatch& m) {
  PSO2Instruction &v0 = *m.bound[0], &v1 = *m.bound[1];
  const PSO2Instruction before = v0;
  std::uint32_t made = 0;
  for (unsigned c = 0; c < 3; ++c) {
    const unsigned from = (c + static_cast<unsigned>(m.shift)) % 3;
    pso2ClearSlot(v0, c);
    v0.select[c] = before.select[from];
    if (PSO2ISrcInput(&before, from) < 0) continue;
    v0.select[c] = (before.select[from] & ~15u) | 1u << c;
    if (pso2Has(before, from))
      pso2SetSource(v0, c, before.source[from]);
    else
      pso2SetConstant(v0, c, before.constantRef[from]);
    made |= 1u << c;
  }
  pso2SetWriteMask(v0, made);
  for (unsigned s = 0; s < 3; ++s)
    if (pso2ProducerOf(v1, s) == &v0) v1.select[s] = (v1.select[s] & ~pso2ReadMask) | pso2Read(made, PSO2_XYZ);
}

// ---- (x k1) k2 = x (k1 k2): a scalar product is easier to place than a vector product ------------------------------

void PSO2ApplyConstantProduct(PSO2Context*, const PSO2TemplateMatch& m) {
  PSO2Instruction &v0 = *m.bound[0], &v1 = *m.bound[1];
  const PSO2Instruction before = v0;
  const unsigned product = m.order[0][0], k2 = m.order[0][1], x = m.order[1][0];
  PSO2IClearSelInput(&v0, k2);
  PSO2ICopySelInput(&v1, x, &v0, k2);
  readThrough(v0.select[k2], v0.select[product]);
  PSO2IClearSelInput(&v1, x);
  PSO2ICopySelInput(&before, k2, &v1, x);
  pso2SetWriteMask(v1, 1);
  v0.select[product] = (v0.select[product] & ~pso2ReadMask) | pso2Replicate(0);
}

// ---- The table -----------------------------------------------------------------------------------------------------

constexpr std::uint32_t mad = pso2Operation(PSO2_MAD);
constexpr std::uint32_t pairs = mad | pso2Operation(PSO2_DP3) | pso2Operation(PSO2_DP4) | pso2Operation(PSO2_D2A) |
                                pso2Operation(PSO2_MIN) | pso2Operation(PSO2_MAX) | pso2Operation(PSO2_CND) |
                                pso2Operation(PSO2_CMP) | pso2Operation(PSO2_FRC) | pso2Operation(PSO2_EX2) |
                                pso2Operation(PSO2_LN2) | pso2Operation(PSO2_RCP) | pso2Operation(PSO2_RSQ);
constexpr std::uint32_t values = pairs | pso2Operation(PSO2_GATHER) | pso2Operation(PSO2_TEX) |
                                 pso2Operation(PSO2_TXP) | pso2Operation(PSO2_TXB) | pso2Operation(PSO2_SET) |
                                 pso2Operation(PSO2_COLOUR);

constexpr PSO2OperandPattern anything, zero = {PSO2_IS_ZERO, pso2Unmodified}, one = {PSO2_IS_ONE, pso2Unmodified};
constexpr PSO2OperandPattern inPlace(int variable, std::uint8_t modifiers = pso2Unmodified,
                                     std::uint8_t kinds = PSO2_IS_REGISTER) {
  return {kinds, modifiers, pso2InPlace, static_cast<std::int8_t>(variable)};
}
constexpr PSO2OperandPattern direct(int variable, std::uint8_t modifiers = pso2Unmodified) {
  return {PSO2_IS_REGISTER, modifiers, pso2Direct, static_cast<std::int8_t>(variable)};
}
constexpr PSO2OperandPattern moved = direct(1);
constexpr PSO2OperandPattern product = {PSO2_IS_RESULT, pso2AnyModifier, pso2Direct, 1};
constexpr PSO2OperandPattern number = {PSO2_IS_CONSTANT, pso2Signed, 1 << PSO2_REPLICATE};

// MAD patterns: without scale and clamp; with a scale; with scale, clamp and output.
constexpr PSO2NodePattern plain(PSO2OperandPattern a, PSO2OperandPattern b, PSO2OperandPattern c, bool shows = false) {
  return {.operations = mad, .shows = shows, .operand = {a, b, c}};
}
constexpr PSO2NodePattern scaled(PSO2OperandPattern a, PSO2OperandPattern b, PSO2OperandPattern c,
                                 std::uint8_t scales = pso2AnyScale) {
  return {.operations = mad, .scales = scales, .operand = {a, b, c}};
}
constexpr PSO2NodePattern any(PSO2OperandPattern a, PSO2OperandPattern b, PSO2OperandPattern c) {
  return {.operations = mad, .scales = pso2AnyScale, .clamps = true, .shows = true, .operand = {a, b, c}};
}

constexpr PSO2NodePattern anyPair = {.operations = pairs, .presubtracts = true};

constexpr PSO2Condition readers(std::uint8_t variable, std::uint8_t count) {
  return {.kind = PSO2Condition::Readers, .variable = variable, .count = count};
}
constexpr PSO2Condition reader(std::uint8_t variable, std::uint8_t binds, const PSO2NodePattern& node) {
  return {.kind = PSO2Condition::Reader, .variable = variable, .binds = binds, .node = node};
}
constexpr PSO2Condition folded(std::uint8_t variable, const PSO2NodePattern& node) {
  return {.kind = PSO2Condition::Folded, .variable = variable, .node = node};
}

}  // namespace

// Folding a product into a sum scores higher than replacing its factor by a scale, after which it cannot be folded.
const PSO2TemplateTable pso2Templates[10] = {
    {.anchor = plain(moved, one, zero, true),
     .check = PSO2CheckMovePropagation,
     .rewrite = PSO2ApplyMovePropagation,
     .score = 1000},
    {.anchor = plain(anything, {PSO2_IS_ZERO}, moved, true),
     .check = PSO2CheckMovePropagation,
     .rewrite = PSO2ApplyMovePropagation,
     .score = 1000},
    {.anchor = any({PSO2_IS_RESULT, pso2Unmodified, pso2Direct, 1}, anything, direct(2)),
     .conditions = {folded(1, plain(direct(3), one, direct(2, pso2Negated)))},
     .check = PSO2CheckLerpPresubtract,
     .rewrite = PSO2ApplyLerpPresubtract,
     .score = 600},
    {.anchor = {.operations = pso2Operation(PSO2_DP3)},
     .conditions = {readers(0, 2),
                    reader(0, 1, scaled({PSO2_IS_RESULT, pso2Unmodified, pso2Direct, 0}, one, zero, 1 << 1)),
                    reader(0, 2, any({PSO2_IS_RESULT, pso2AnyModifier, pso2AnyArrangement, 0}, one, anything))},
     .rewrite = PSO2ApplyDotProductScale,
     .score = 1000},
    {.anchor = {.operations = values, .scales = pso2AnyScale, .clamps = true, .shows = true, .presubtracts = true},
     .check = PSO2CheckDuplicate,
     .rewrite = PSO2ApplyDuplicate,
     .score = 2000},
    {.anchor = any(product, one, anything),
     .conditions = {folded(1, plain(anything, anything, zero))},
     .rewrite = PSO2ApplyAddFold,
     .score = 1001},
    {.anchor = plain(product, one, {PSO2_IS_RESULT, pso2AnyModifier, pso2AnyArrangement, 2}, true),
     .conditions = {folded(1, scaled(anything, anything, zero)), folded(2, anyPair)},
     .rewrite = PSO2ApplyAddFold,
     .score = 800},
    {.anchor = plain(inPlace(1), inPlace(2, pso2Negated), one),
     .conditions = {readers(0, 1), reader(0, 3, plain(inPlace(0), inPlace(4), zero)), readers(3, 1),
                    reader(3, 5, any(inPlace(1), inPlace(2), inPlace(3)))},
     .rewrite = PSO2ApplyBlendPresubtract,
     .score = 600},
    {.anchor = {.operations = pso2Operation(PSO2_GATHER)},
     .conditions = {readers(0, 1)},
     .check = PSO2CheckGatherRotation,
     .rewrite = PSO2ApplyGatherRotation,
     .score = 500},
    {.anchor = any({PSO2_IS_RESULT, pso2Signed, pso2Direct, 1}, number, anything),
     .conditions = {folded(1, scaled({PSO2_IS_RESULT, pso2AnyModifier, pso2Direct}, number, zero))},
     .rewrite = PSO2ApplyConstantProduct,
     .score = 300},
};
