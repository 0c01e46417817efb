// Matches the table of templates against the graph.
#include <algorithm>
#include <iterator>

#include "client/shaders/fragment/optimiser/pso2_templates.h"

namespace {

// Compares one operand with its pattern and binds the pattern's variable. A failed match may leave
// bindings behind, which the caller undoes.
bool PSO2MatchOperandPattern(const PSO2Instruction& i, unsigned operand, const PSO2OperandPattern& pattern,
                             PSO2TemplateMatch& match) {
  const std::uint32_t select = i.select[operand];
  // The modifiers field is a set with one bit for each accepted modifier value.
  if (!(pattern.modifiers >> i.modifier[operand] & 1)) return false;
  // Built-in constants are matched by kind alone and bind no variable.
  if (isPso2Constant(select))
    return pattern.kinds & (select == pso2Zero ? PSO2_IS_ZERO : select == pso2One ? PSO2_IS_ONE : PSO2_IS_HALF);
  const int slot = PSO2ISrcInput(&i, operand);
  // An operand without a slot, such as a presubtract result, fits only a pattern that accepts
  // anything.
  if (slot < 0) return pattern.kinds == PSO2_IS_ANYTHING;
  PSO2Instruction* producer = pso2ProducerOf(i, operand);
  const std::uint16_t constant = producer ? std::uint16_t{0} : i.constantRef[slot];
  if (!(pattern.kinds & (producer ? PSO2_IS_RESULT : PSO2_IS_CONSTANT))) return false;
  if (!(pattern.arrangements >> pso2ArrangementOf(select) & 1)) return false;
  if (pattern.variable < 0) return true;
  PSO2Instruction*& bound = match.bound[pattern.variable];
  std::uint16_t& boundConstant = match.constant[pattern.variable];
  // The first use of a variable binds it, and later uses must find the same source. A pattern for
  // a * a thus rejects a * b.
  if (!bound && !boundConstant) {
    bound = producer;
    boundConstant = constant;
  }
  return bound == producer && boundConstant == constant;
}

bool hasBound(const PSO2TemplateMatch& match, const PSO2Instruction* i) {
  return std::ranges::find(match.bound, i) != std::end(match.bound);
}

// Tries equivalent operand orders of a MAD, starting with `next`. Returns the index after the one that matches; 0: none
// does, and nothing is bound.
unsigned PSO2MatchNodePattern(const PSO2Instruction& i, const PSO2NodePattern& pattern, PSO2TemplateMatch& match,
                              unsigned node, unsigned next) {
  // a b + c is b a + c, and a 1 + c is c 1 + a.
  constexpr std::uint8_t orders[][3] = {{0, 1, 2}, {1, 0, 2}, {2, 1, 0}, {2, 0, 1}};
  if (!(pattern.operations >> (i.opcode & 31) & 1) || !(pattern.scales >> (i.writeControl & 7) & 1)) return 0;
  // Clamping, output writes and presubtraction have to be allowed explicitly by the pattern.
  if ((!pattern.clamps && pso2Clamps(i)) || (!pattern.shows && PSO2IIsALUOutputInstruction(&i)) ||
      (!pattern.presubtracts && PSO2ISrcp(&i)))
    return 0;
  // For other operations the tests above decide. Returning the number of orders makes a repeated
  // call end with 0.
  if (i.opcode != PSO2_MAD) return next ? 0 : std::size(orders);
  // The last two orders exchange a factor with the addend, which is valid only if the pattern's
  // second factor is an unmodified one.
  const bool isSum = pattern.operand[1].kinds == PSO2_IS_ONE && pattern.operand[1].modifiers == pso2Unmodified;
  const PSO2Binding before = match;
  for (; next < (isSum ? 4 : 2); ++next) {
    unsigned p = 0;
    while (p < 3 && PSO2MatchOperandPattern(i, orders[next][p], pattern.operand[p], match)) ++p;
    if (p == 3) {
      // Records which real operand stands for each pattern operand.
      std::copy_n(orders[next], 3, match.order[node]);
      return next + 1;
    }
    // Removes bindings of a partial match, which would otherwise restrict the next order.
    static_cast<PSO2Binding&>(match) = before;
  }
  return 0;
}

// Checks the conditions in sequence, extending the match from instructions already bound to their
// readers.
bool meetsConditions(const PSO2TemplateTable& table, PSO2TemplateMatch& match) {
  unsigned node = 0;
  for (const PSO2Condition& condition : table.conditions) {
    PSO2Instruction* v = match.bound[condition.variable];
    const auto matches = [&](PSO2Instruction* i, unsigned variable) {
      if (!PSO2MatchNodePattern(*i, condition.node, match, node, 0)) return false;
      match.bound[variable] = i;
      match.changed |= static_cast<std::uint8_t>(1 << variable);
      return true;
    };
    // Marks the end of the used conditions.
    if (condition.kind == PSO2Condition::None) break;
    if (condition.kind == PSO2Condition::Readers) {
      if (PSO2ISuccessorCount(v) != condition.count) return false;
      continue;
    }
    // Node 0 is the anchor. Conditions that only count readers get no number, so orders are stored
    // for matched instructions alone.
    ++node;
    // The variable moves on to the sole reader of its instruction, and later conditions start from
    // there.
    if (condition.kind == PSO2Condition::Folded) {
      if (!PSO2IUsedOnce(v) || !pso2ReadsOnce(*v->successors->instruction, *v) || !matches(v, condition.variable))
        return false;
      continue;
    }
    const PSO2Successor* s = v->successors;
    // Takes the first reader that is not yet bound and fits. The match comes last because it
    // changes the bindings.
    while (s && (hasBound(match, s->instruction) || !pso2ReadsOnce(*s->instruction, *v) ||
                 !matches(s->instruction, condition.binds)))
      s = s->next;
    if (!s) return false;
  }
  return true;
}

}  // namespace

// True if exactly one operand reads the instruction and the presubtract unit does not. For a * a
// the count is 2, so it is false.
bool pso2ReadsOnce(const PSO2Instruction& reader, const PSO2Instruction& read) {
  unsigned count = 0;
  for (unsigned s = 0; s < 3; ++s) count += pso2ProducerOf(reader, s) == &read;
  for (unsigned slot = 0; slot < 2; ++slot)
    if (PSO2ISrcpSrcinput(&reader, slot) && pso2Has(reader, slot) && reader.source[slot] == &read) return false;
  return count == 1;
}

// The caller must have bound variable 0 to the anchor instruction.
bool PSO2MatchTemplateTable(PSO2Context* context, const PSO2TemplateTable& table, PSO2TemplateMatch& match) {
  const PSO2Binding before = match;
  // If a condition fails, the search resumes with the next operand order of the anchor, since
  // other bindings may succeed.
  for (unsigned next = 0; (next = PSO2MatchNodePattern(*match.bound[0], table.anchor, match, 0, next));) {
    if (meetsConditions(table, match) && (!table.check || table.check(context, match))) {
      match.rewrite = table.rewrite;
      match.score = table.score;
      return true;
    }
    // Conditions may have bound or moved variables, so the state is restored before the next
    // order, and also before failure is returned.
    static_cast<PSO2Binding&>(match) = before;
  }
  return false;
}
