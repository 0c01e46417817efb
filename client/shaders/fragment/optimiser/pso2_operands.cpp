// Queries on instructions of the second optimiser, and changes of their operands.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>
#include <utility>

#include "client/shaders/fragment/optimiser/pso2_graph.h"

// Checks consistency with assert alone, so it has no effect when NDEBUG is defined.
void PSO2InstructionDebug([[maybe_unused]] const PSO2Instruction* instruction, [[maybe_unused]] int level) {
  // From level 2 on, the instruction must also have been scheduled.
  assert(level < 2 || instruction->marks & PSO2_SCHEDULED);
  for (unsigned s = 0; s < 4; ++s) {
    [[maybe_unused]] const int slot = PSO2ISrcInput(instruction, s);
    // A slot named by a select must hold either an instruction or a constant.
    assert(slot < 0 || pso2Has(*instruction, static_cast<unsigned>(slot)) ||
           isNeutralConstant(instruction->constantRef[slot]));
  }
}

// Fits the registers read by one or two instructions into three RGB and three alpha ports. Returns
// 0 if they do not fit, and then leaves both output arrays untouched.
int PSO2IAllocateSources(const PSO2Instruction* first, const PSO2Instruction* second, std::uint16_t rgbPorts[3],
                         std::uint16_t alphaPorts[3]) {
  constexpr int unset = -1;
  int ports[2][3] = {{unset, unset, unset}, {unset, unset, unset}};
  int operations[2] = {unset, unset};
  // The same instruction passed twice is counted once.
  const PSO2Instruction* const both[] = {first, second == first ? nullptr : second};
  for (const PSO2Instruction* i : both) {
    // Presubtract inputs go first because they are tied to ports 0 and 1 of their set, while
    // ordinary operands can use any port.
    if (!i || !PSO2ISrcp(i)) continue;
    const unsigned set = i->flags & pso2AlphaPresub ? 1 : 0;
    // Each set has one presubtract unit, so two instructions can share it only for the same
    // operation.
    if (operations[set] != unset && operations[set] != static_cast<int>(pso2PresubOf(*i))) return 0;
    operations[set] = static_cast<int>(pso2PresubOf(*i));
    for (unsigned slot = 0; slot < 2; ++slot) {
      if (!PSO2ISrcpSrcinput(i, slot)) continue;
      int& port = ports[set][slot];
      if (port != unset && port != i->constantRef[slot]) return 0;
      port = i->constantRef[slot];
    }
  }
  for (const PSO2Instruction* i : both) {
    if (!i) continue;
    for (unsigned s = 0; s < 3; ++s) {
      const int slot = PSO2ISrcInput(i, s);
      if (slot < 0) continue;
      const int reg = i->constantRef[slot];
      // Reading x, y or z takes an RGB port and reading w an alpha port, so an operand that reads
      // all four needs one of each.
      for (unsigned set = 0; set < 2; ++set) {
        if (!(pso2ChannelsOf(i->select[s]) & (set ? 8 : 7))) continue;
        // A port that already carries the register is shared before a free one is taken.
        int* port = std::find(ports[set], ports[set] + 3, reg);
        if (port == ports[set] + 3) port = std::find(ports[set], ports[set] + 3, unset);
        if (port == ports[set] + 3) return 0;
        *port = reg;
      }
    }
  }
  for (unsigned p = 0; p < 3; ++p) {
    rgbPorts[p] = ports[0][p] == unset ? neutralUnusedSource : static_cast<std::uint16_t>(ports[0][p]);
    alphaPorts[p] = ports[1][p] == unset ? neutralUnusedSource : static_cast<std::uint16_t>(ports[1][p]);
  }
  return 1;
}

// Tells whether a pair can be issued now: everything it reads has been scheduled and its registers
// fit the ports. Either instruction may be null.
int PSO2IMeetsDependencies(const PSO2Instruction* rgb, const PSO2Instruction* alpha) {
  for (const PSO2Instruction* i : {rgb, alpha})
    for (unsigned slot = 0; i && slot < 4; ++slot)
      if (pso2Has(*i, slot) && !(i->source[slot]->marks & PSO2_SCHEDULED)) return 0;
  std::uint16_t ports[2][3];
  return PSO2IAllocateSources(rgb, alpha, ports[0], ports[1]);
}

int PSO2IScalarDestination(const PSO2Instruction* instruction) {
  // RGB outputs rule out a scalar even if only one channel is written.
  if (isPso2Texture(*instruction) || instruction->outputs & 7) return 0;
  return std::has_single_bit(pso2ResultChannels(*instruction));
}

int PSO2IScalarOperation(const PSO2Instruction* instruction) {
  return PSO2IScalarDestination(instruction) && isPso2Alu(*instruction) && !isPso2RgbOnly(*instruction);
}

// Returns the operand that a MAD merely passes on, or -1. Modifiers, scale and clamp are not
// considered.
int PSO2IMOVInput(const PSO2Instruction* instruction) {
  const std::uint32_t* s = instruction->select;
  if (instruction->opcode != PSO2_MAD) return -1;
  // A zero factor removes the product, leaving operand 2. This is tested first and also covers a
  // zero addend.
  if (s[0] == pso2Zero || s[1] == pso2Zero) return 2;
  if (s[2] != pso2Zero) return -1;
  return s[1] == pso2One ? 0 : s[0] == pso2One ? 1 : -1;
}

// Codes 0 to 3 are shifts to the left by that amount, and codes 4, 5 and 6 stand for -1, -2 and
// -3.
int PSO2IOutputShifts(const PSO2Instruction* instruction) {
  const int code = instruction->writeControl & 7;
  return code < 4 ? code : 3 - code;
}

// Inverse of PSO2IOutputShifts(): 2 stays 2 and -2 becomes 5.
std::uint32_t PSO2IShiftsToOMOD(int shifts) { return static_cast<std::uint32_t>(shifts < 0 ? 3 - shifts : shifts); }

namespace {

// Value of a constant operand, if it is the same in all channels that it reads.
std::optional<float> constantOf(const PSO2Context* context, const PSO2Instruction* instruction, unsigned select) {
  const std::uint32_t s = instruction->select[select];
  if (isPso2Constant(s)) return s == pso2Zero ? 0 : s == pso2One ? 1 : 0.5f;
  const int slot = pso2SlotOf(s);
  // A slot that holds an instruction has no value known in advance.
  if (slot < 0 || pso2Has(*instruction, static_cast<unsigned>(slot))) return {};
  const unsigned constant = instruction->constantRef[slot] & 0x7FFF;
  if (!context->constants || !context->constants->has(constant)) return {};
  // The extra bit 8 keeps the index at 3 or below even if no channel is read.
  const unsigned first = static_cast<unsigned>(std::countr_zero(pso2ChannelsOf(s) | 8));
  const float common = context->constants->value[constant][first];
  for (unsigned c = 0; c < 4; ++c)
    if (pso2ChannelsOf(s) >> c & 1 && context->constants->value[constant][c] != common) return {};
  return common;
}

}  // namespace

// Returns the first matching operand. An operand of unknown value compares unequal to any number,
// so it is never returned.
int PSO2IFindConstantValue(const PSO2Context* context, const PSO2Instruction* instruction, float value) {
  for (unsigned s = 0; s < 3; ++s)
    if (constantOf(context, instruction, s) == value) return static_cast<int>(s);
  return -1;
}

int PSO2IConstantShifts(const PSO2Context* context, const PSO2Instruction* instruction, unsigned select, int* shift) {
  const std::optional<float> value = constantOf(context, instruction, select);
  int exponent;
  // A power of two has a mantissa of exactly 0.5 in frexp(), and zero fails the test. 0.25 is 0.5
  // * 2^-1, so its shift is -2. Accepted shifts run from -4 to 3.
  if (!value || std::fabs(std::frexp(*value, &exponent)) != 0.5f || exponent < -3 || exponent > 4) return 0;
  *shift = exponent - 1;
  // The sign is returned separately, so -8 gives -1 with a shift of 3.
  return *value < 0 ? -1 : 1;
}

int PSO2IUsedOnce(const PSO2Instruction* instruction) {
  return instruction->successors && !instruction->successors->next;
}

int PSO2ISuccessorCount(const PSO2Instruction* instruction) {
  int count = 0;
  for (const PSO2Successor* s = instruction->successors; s; s = s->next) ++count;
  return count;
}

// Nothing calls it.
int PSO2IInputModifiers(const PSO2Instruction* instruction) {
  for (unsigned s = 0; s < 3; ++s)
    if (isPso2Constant(instruction->select[s]) && instruction->modifier[s]) return 1;
  return 0;
}

// A constant or empty slot adds nothing to the chain.
int PSO2IChainLength(const PSO2Instruction* instruction, unsigned slot) {
  return pso2Has(*instruction, slot) ? instruction->source[slot]->chainLength : 0;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

namespace {

// A slot can be read by an operand or by the presubtract unit, and both must be checked before it
// is reused.
bool isRead(const PSO2Instruction* i, unsigned slot) {
  for (unsigned s = 0; s < 4; ++s)
    if (PSO2ISrcInput(i, s) == static_cast<int>(slot)) return true;
  return PSO2ISrcpSrcinput(i, slot);
}

}  // namespace

void PSO2ISrcSwap(PSO2Instruction* i, unsigned a, unsigned b) {
  // Needed for correctness: with equal slots the exclusive or below would clear the slot bit of
  // the selects.
  if (a == b) return;
  // Both flags are saved before they are cleared, so that each can move to the opposite slot.
  const bool hasA = pso2Has(*i, a), hasB = pso2Has(*i, b);
  std::swap(i->source[a], i->source[b]);
  std::swap(i->constantRef[a], i->constantRef[b]);
  i->flags &= static_cast<std::uint8_t>(~(1u << a | 1u << b));
  i->flags |= static_cast<std::uint8_t>(hasB << a | hasA << b);
  // Flipping both bits moves a select from one slot to the other and keeps its arrangement. For
  // slots 2 and 3, 4 ^ 12 gives 8.
  for (std::uint32_t& select : i->select)
    if (const int slot = pso2SlotOf(select); slot == static_cast<int>(a) || slot == static_cast<int>(b))
      select ^= 1u << a | 1u << b;
}

// Redirects readers of one slot to another that already holds the same value. The slots must
// differ, because the first is cleared at the end.
void PSO2ISelRemap(PSO2Instruction* i, unsigned from, unsigned to) {
  for (std::uint32_t& select : i->select)
    if (pso2SlotOf(select) == static_cast<int>(from)) select = (select & ~15u) | 1u << to;
  pso2ClearSlot(*i, from);
}

// Free means that nothing reads the slot, even if it still holds a source.
int PSO2IFindFreeSrcInput(const PSO2Instruction* i) {
  for (unsigned slot = 0; slot < 4; ++slot)
    if (!isRead(i, slot)) return static_cast<int>(slot);
  return -1;
}

int PSO2IClearSelInput(PSO2Instruction* i, unsigned select) {
  // The slot must be found before the select that names it is erased.
  const int slot = PSO2ISrcInput(i, select);
  i->select[select] = 0;
  // Another operand or the presubtract unit may share the slot, and its source then has to stay.
  if (slot >= 0 && !isRead(i, static_cast<unsigned>(slot))) pso2ClearSlot(*i, static_cast<unsigned>(slot));
  return 0;
}

int PSO2ICopySelInput(const PSO2Instruction* from, unsigned fromSelect, PSO2Instruction* to, unsigned toSelect) {
  // The old slot of the destination operand still counts as read here, so it should be cleared
  // first if it is to be reused.
  const int slot = PSO2ISrcInput(from, fromSelect), place = PSO2IFindFreeSrcInput(to);
  // Only an operand with a slot needs a free one. Failing here leaves the destination unchanged.
  if (slot >= 0 && place < 0) return 0;
  to->select[toSelect] = from->select[fromSelect];
  to->modifier[toSelect] = from->modifier[fromSelect];
  if (slot < 0) return 1;
  // The slot bit is replaced and the arrangement kept: 2 | xyz copied into slot 2 becomes 4 | xyz.
  to->select[toSelect] = (from->select[fromSelect] & ~15u) | 1u << place;
  if (pso2Has(*from, static_cast<unsigned>(slot)))
    pso2SetSource(*to, static_cast<unsigned>(place), from->source[slot]);
  else
    pso2SetConstant(*to, static_cast<unsigned>(place), from->constantRef[slot]);
  return 1;
}
