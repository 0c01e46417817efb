/*
 * Builds the optimiser's graph in a caller-supplied work area and walks it. Register numbers in
 * operands become pointers to the instructions that last wrote them, found in registerMap, which
 * PSO2RegisterUpdate keeps current. The sources of an instruction must therefore be looked up
 * before its own results are recorded, or it would read itself. Once the root is set, walks list
 * what it depends on, and successor lists and chain lengths are computed in that order.
 */
#include "client/shaders/fragment/optimiser/pso2_graph.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "client/shaders/fragment/optimiser/pso2_templates.h"

namespace {

// Sizes of the parts of the work area, per instruction of a program buffer.
constexpr std::size_t instructionsEach = 8, slotsEach = 4, successorsEach = 24, matchesEach = 4, registersEach = 4;
constexpr std::size_t alignment = 8;

// Hands out consecutive parts of the work area. With a null start it only counts, so the size
// query and the real layout come from the same code and cannot disagree.
struct Carver {
  std::byte* at;
  std::size_t used = 0;

  template <class T>
  T* take(std::size_t count) {
    // Keeps every part aligned without padding, as long as the work area itself starts aligned.
    static_assert(alignof(T) <= alignment && sizeof(T) % alignment == 0);
    std::byte* place = at ? at + used : nullptr;
    used += count * sizeof(T);
    return reinterpret_cast<T*>(place);
  }
};

std::size_t carve(PSO2Context& context, std::byte* workArea, std::size_t a) {
  Carver carver = {workArea};
  context.instructions = carver.take<PSO2Instruction>(instructionsEach * a);
  context.outputs = carver.take<PSO2Instruction*>(a);
  context.rgbSlots = carver.take<PSO2Instruction*>(slotsEach * a);
  context.alphaSlots = carver.take<PSO2Instruction*>(slotsEach * a);
  context.successorPool = carver.take<PSO2Successor>(successorsEach * a);
  context.templateList = carver.take<PSO2TemplateMatch>(matchesEach * a);
  context.registerMap = reinterpret_cast<PSO2Instruction*(*)[4]>(carver.take<PSO2Instruction*>(4 * registersEach * a));
  return carver.used;
}

// Source channels for x, y and z of the result, by arrangement: row 1 reads y, z and x.
constexpr std::uint8_t arrangements[4][3] = {{0, 1, 2}, {1, 2, 0}, {2, 0, 1}, {3, 2, 1}};

// Constant register numbers carry neutralConstant, so even constant 0 differs from an empty slot.
bool isFree(const PSO2Instruction& i, unsigned slot) { return !pso2Has(i, slot) && !i.constantRef[slot]; }

// Connects the operands of one instruction. Before a select is resolved, its slot bit names one of
// the three source registers passed in; afterwards it names a slot of the instruction, which can
// be a different one. A select must therefore not be resolved twice.
class Lookup {
 public:
  Lookup(PSO2Context* context, PSO2Instruction& instruction, const std::uint16_t (&rgb)[3],
         const std::uint16_t (&alpha)[3])
      : context_(context), instruction_(instruction), rgb_(rgb), alpha_(alpha) {}

  bool PSO2ResolveSelect(std::uint32_t& select, bool presubInput) {
    const auto named = static_cast<unsigned>(pso2SlotOf(select));
    const std::uint32_t channels = pso2ChannelsOf(select);
    const std::uint16_t reg = channels & 8 && !(channels & 7) ? alpha_[named] : rgb_[named];
    // A constant is read directly or becomes inline, unless the operand is reversed or mixes
    // colour with alpha, which takes a gather. Presubtract inputs never become inline, because the
    // unit reads slots.
    if (reg & neutralConstant && pso2ArrangementOf(select) != PSO2_WZY && !(channels & 8 && channels & 7))
      return presubInput || !becomesInline(select, reg) ? take(select, presubInput, nullptr, reg) : true;

    Entry entries[4] = {};
    const bool reversed = pso2ArrangementOf(select) == PSO2_WZY;
    bool mixed = reversed;
    PSO2Instruction* producer = PSO2GatherProducers(named, channels, entries, mixed);
    // No argument code reads the channels of both sets in this order, so a gather reorders them.
    if (reversed) std::swap(entries[0], entries[3]), std::swap(entries[1], entries[2]);
    if (mixed && !(producer = PSO2CreateGather(entries))) return false;
    // The gather already has the channels in reading order, so it is read plainly: w, z and y have
    // become its x, y and z, with write mask 7.
    if (reversed) select = (select & 15) | pso2Read(pso2WriteMask(*producer), PSO2_XYZ);
    if (!producer && !(producer = zero(channels))) return false;
    return take(select, presubInput, producer, 0);
  }

 private:
  // Assigns a slot to the operand: one that already has this content, or its own if that is free, or any free one.
  // Inputs of the presubtract unit must keep their slots.
  bool take(std::uint32_t& select, bool presubInput, PSO2Instruction* producer, std::uint16_t constant) {
    // Operands with the same content share one slot. An operand whose own slot is taken, for
    // example by a presubtract input, moves to the lowest free one; 4 means that none was left.
    auto slot = static_cast<unsigned>(pso2SlotOf(select));
    if (!presubInput) {
      unsigned at = 0;
      while (at < 4 && (isFree(instruction_, at) || instruction_.source[at] != producer ||
                        instruction_.constantRef[at] != constant))
        ++at;
      if (at < 4)
        slot = at;
      else if (!isFree(instruction_, slot))
        for (slot = 0; slot < 4 && !isFree(instruction_, slot);) ++slot;
    }
    if (slot == 4) return !PSO2Error(context_, 0x80003);
    select = (select & ~15u) | 1u << slot;
    if (producer)
      pso2SetSource(instruction_, slot, producer);
    else
      pso2SetConstant(instruction_, slot, constant);
    return true;
  }

  // Value of a register that was never written.
  PSO2Instruction* zero(unsigned channels) {
    // Computes 0 * 0 + 0. It is not entered in registerMap, so another read of the register
    // creates another instruction.
    PSO2Instruction* i = PSO2GetNewInstruction(context_);
    if (!i) return nullptr;
    i->opcode = PSO2_MAD;
    std::fill_n(i->select, 3, pso2Zero);
    pso2SetWriteMask(*i, channels);
    return i;
  }

  // Source of one channel of a vector.
  struct Entry {
    PSO2Instruction* producer;
    std::uint16_t constant;
    std::uint8_t channel;  // of the producer's result or the constant
    bool used;
  };

  // Finds the instructions that have written these channels of a source. The returned one has written all of them,
  // unless `mixed` is set.
  PSO2Instruction* PSO2GatherProducers(unsigned named, std::uint32_t channels, Entry (&entries)[4], bool& mixed) const {
    PSO2Instruction* producer = nullptr;
    bool first = true;
    for (std::uint8_t c = 0; c < 4; ++c) {
      if (!(channels >> c & 1)) continue;
      const std::uint16_t reg = c == 3 ? alpha_[named] : rgb_[named];
      const bool constant = isNeutralConstant(reg);
      PSO2Instruction* found = constant ? nullptr : PSO2RegisterLookup(context_, reg, c);
      entries[c] = {found, constant ? reg : std::uint16_t{0}, c, true};
      mixed |= constant || (!first && found != producer);
      producer = found;
      first = false;
    }
    // One instruction computes colour channels or a scalar, so a single zero cannot serve both;
    // the gather gets one for each unwritten channel.
    mixed |= !producer && channels & 7 && channels & 8;
    return producer;
  }

  // Slot c supplies channel c of the result, but can read another channel after a reversal: w in
  // position 0 gives select 0x4801, which is slot 0 with w replicated.
  PSO2Instruction* PSO2CreateGather(const Entry (&entries)[4]) {
    PSO2Instruction* g = PSO2GetNewInstruction(context_);
    if (!g) return nullptr;
    g->opcode = PSO2_GATHER;
    std::fill_n(g->select, 4, pso2Zero);
    std::uint32_t channels = 0;
    for (unsigned c = 0; c < 4; ++c) {
      const Entry& e = entries[c];
      if (!e.used) continue;
      PSO2Instruction* producer = e.producer;
      if (e.constant)
        pso2SetConstant(*g, c, e.constant);
      else if (producer || (producer = zero(1u << e.channel)))
        pso2SetSource(*g, c, producer);
      else
        return nullptr;
      g->select[c] = 1u << c | pso2Replicate(e.channel);
      channels |= 1u << c;
    }
    pso2SetWriteMask(*g, channels);
    return g;
  }

  // Replaces a constant register whose value is 0, 1 or 0.5, which need no register.
  bool becomesInline(std::uint32_t& select, std::uint16_t reg) const {
    const unsigned slot = reg & 0x7FFF;
    if (!context_->constants || !context_->constants->has(slot)) return false;
    std::uint32_t common = 0;
    for (unsigned c = 0; c < 4; ++c) {
      if (!(pso2ChannelsOf(select) >> c & 1)) continue;
      const float v = context_->constants->value[slot][c];
      const std::uint32_t found = v == 0 ? pso2Zero : v == 1 ? pso2One : v == 0.5f ? pso2Half : 0;
      // All channels that are read must agree: (1, 1, 0.5) becomes pso2One if only x and y are
      // read, but keeps its register if z is read too. Negative zero counts as 0.
      if (!found || (common && common != found)) return false;
      common = found;
    }
    select = common;
    return true;
  }

  PSO2Context* context_;
  PSO2Instruction& instruction_;
  const std::uint16_t (&rgb_)[3], (&alpha_)[3];
};

}  // namespace

// YZX with x and y wanted reads y and z, so 3 becomes 6. Of the first four arrangements only XYZ
// passes w through. A replicate reads its channel whatever is wanted.
std::uint32_t pso2ChannelsFor(std::uint32_t select, std::uint32_t wanted) {
  const std::uint32_t arrangement = pso2ArrangementOf(select);
  if (arrangement >= PSO2_REPLICATE) return arrangement == PSO2_REPLICATE ? pso2ChannelsOf(select) : wanted;
  std::uint32_t channels = arrangement == PSO2_XYZ ? wanted & 8 : 0;
  for (unsigned c = 0; c < 3; ++c)
    if (wanted >> c & 1) channels |= 1u << arrangements[arrangement][c];
  return channels;
}

// One channel read for one result channel becomes a replicate, the only form in which alpha
// arguments can read a register: XYZ narrowed to y gives channels 2 with PSO2_REPLICATE. The
// select is changed even if the result is false.
bool pso2Narrow(std::uint32_t& select, std::uint32_t wanted) {
  if (isPso2Constant(select)) return true;
  const std::uint32_t channels = pso2ChannelsFor(select, wanted) & pso2ChannelsOf(select);
  const bool single = std::has_single_bit(channels) && std::has_single_bit(wanted);
  select = (select & ~pso2ReadMask) | pso2Read(channels, single ? PSO2_REPLICATE : pso2ArrangementOf(select));
  return channels;
}

// A slot holds a producer, marked by its bit in `flags`, or a constant, or nothing. Both setters
// clear it first, so it never holds two of these. Walks follow the bit, so a producer must not be
// null.
void pso2ClearSlot(PSO2Instruction& i, unsigned slot) {
  i.source[slot] = nullptr;
  i.constantRef[slot] = 0;
  i.flags &= static_cast<std::uint8_t>(~(1u << slot));
}
void pso2SetSource(PSO2Instruction& i, unsigned slot, PSO2Instruction* producer) {
  pso2ClearSlot(i, slot);
  i.source[slot] = producer;
  i.flags |= static_cast<std::uint8_t>(1u << slot);
}
void pso2SetConstant(PSO2Instruction& i, unsigned slot, std::uint16_t constant) {
  pso2ClearSlot(i, slot);
  i.constantRef[slot] = constant;
}
// Computes slot 0 * 1 + 0; `read` gives channels and order without a slot bit. Scale, clamp and
// write mask stay, and so do the other slots, whose sources still count as dependencies in walks.
void pso2MakeMove(PSO2Instruction& i, std::uint32_t read) {
  i.opcode = PSO2_MAD;
  i.select[0] = 1 | read;
  i.select[1] = pso2One;
  i.select[2] = pso2Zero;
  std::fill_n(i.modifier, 3, 0);
}

std::size_t PSO2QueryContextSize(std::uint32_t capacity) {
  PSO2Context context;
  return carve(context, nullptr, capacity);
}

// Clears the whole context, so program, machine and constants have to be set afterwards. A null
// entry in the register map means that the channel was never written.
int PSO2InitialiseContext(PSO2Context* context, std::byte* workArea, std::size_t length, std::uint32_t capacity) {
  *context = {};
  if (length < PSO2QueryContextSize(capacity)) return 0;
  carve(*context, workArea, capacity);
  // Everything else is written before it is read.
  std::memset(context->registerMap, 0, registersEach * capacity * sizeof *context->registerMap);
  const auto times = [&](std::size_t each) { return static_cast<std::int32_t>(each * capacity); };
  context->outputCapacity = times(1);
  context->slotCapacity = times(slotsEach);
  context->instructionCapacity = times(instructionsEach);
  context->successorCapacity = times(successorsEach);
  context->templateCapacity = times(matchesEach);
  context->mapRegisters = times(registersEach);
  return 1;
}

// Later errors do not replace the first. Codes are not 0, so `return !PSO2Error(...)` reports
// failure.
std::uint32_t PSO2Error(PSO2Context* context, std::uint32_t code) {
  if (!context->error) context->error = code;
  return code;
}

// The pool does not move, so pointers to earlier instructions stay valid. The id is the index in
// the pool.
PSO2Instruction* PSO2GetNewInstruction(PSO2Context* context) {
  if (context->instructionCount == context->instructionCapacity) {
    PSO2Error(context, 0x40001);
    return nullptr;
  }
  PSO2Instruction* instruction = context->instructions + context->instructionCount;
  *instruction = {};
  instruction->id = static_cast<std::uint16_t>(context->instructionCount++);
  return instruction;
}

PSO2Instruction* PSO2RegisterLookup(PSO2Context* context, std::uint16_t reg, unsigned channel) {
  return reg < context->mapRegisters ? context->registerMap[reg][channel] : nullptr;
}

// Replaces the writer of the given channels alone, so after a partial write the others keep their
// older producers, and a vector read has to gather them. Registers beyond the map are an error
// here, but read as never written in PSO2RegisterLookup.
int PSO2RegisterUpdate(PSO2Context* context, PSO2Instruction* instruction, std::uint16_t reg, unsigned channels) {
  if (!channels) return 1;
  if (reg & neutralConstant) return !PSO2Error(context, 0x80003);
  if (reg >= context->mapRegisters) return !PSO2Error(context, 0x10004);
  for (unsigned c = 0; c < 4; ++c)
    if (channels >> c & 1) context->registerMap[reg][c] = instruction;
  return 1;
}

// Narrows all operands, then connects the presubtract inputs, then the operands that read slots.
// The inputs go first because they are bound to slots 0 and 1, while operands can share those or
// move elsewhere.
int PSO2LookupSources(PSO2Context* context, PSO2Instruction* instruction, const std::uint16_t (&rgb)[3],
                      const std::uint16_t (&alpha)[3], unsigned count, const std::uint8_t (&wanted)[3],
                      std::uint8_t rgbPresub, std::uint8_t alphaPresub) {
  PSO2Instruction& i = *instruction;
  Lookup lookup(context, i, rgb, alpha);
  std::uint32_t presubChannels = 0;
  for (unsigned s = 0; s < count; ++s) {
    if (!pso2Narrow(i.select[s], wanted[s])) return !PSO2Error(context, 0x80003);
    if (PSO2ISrcpOperand(instruction, s)) presubChannels |= pso2ChannelsOf(i.select[s]);
  }
  if (presubChannels) {
    const bool ofAlpha = presubChannels & 8;
    // `flags` has room for one operation, so the operands must agree on the colour or the alpha
    // unit.
    if (ofAlpha && presubChannels & 7) return !PSO2Error(context, 0x10007);
    const std::uint8_t operation = ofAlpha ? alphaPresub : rgbPresub;
    i.flags |= static_cast<std::uint8_t>((ofAlpha ? pso2AlphaPresub : pso2RgbPresub) | operation << 4);
    for (unsigned slot = 0; slot < (PSO2ISrcpNeedsExtraInput(operation) ? 2 : 1); ++slot) {
      // This select is no operand and is dropped after it has filled the slot. It reads the union
      // of the channels: operands that use x and z of the presubtract result make each input
      // supply both.
      std::uint32_t input =
          1u << slot | pso2Read(presubChannels, std::has_single_bit(presubChannels) ? PSO2_REPLICATE : PSO2_XYZ);
      if (!lookup.PSO2ResolveSelect(input, true)) return 0;
    }
  }
  for (unsigned s = 0; s < count; ++s)
    if (PSO2ISrcInput(instruction, s) >= 0 && !lookup.PSO2ResolveSelect(i.select[s], false)) return 0;
  PSO2InstructionDebug(instruction, 1);
  return 1;
}

void PSO2ClearWalkedMarkers(PSO2Context* context, std::uint32_t marks) {
  for (std::int32_t i = 0; i < context->instructionCount; ++i) context->instructions[i].marks &= ~marks;
}

// Depth-first walk with its own stack, so a deep graph does not exhaust the call stack. The graph
// must have no cycles. If the root reads A and B, and B reads A, the order is A, B, root. With two
// marks, one walk can leave the marks of another intact.
bool pso2InOrder(PSO2Context* context, unsigned marker, std::vector<PSO2Instruction*>& order) {
  if (marker > 1) return !PSO2Error(context, 0x80003);
  const std::uint32_t mark = PSO2_WALKED << marker;
  PSO2ClearWalkedMarkers(context, mark);
  struct Visit {
    PSO2Instruction* instruction;
    unsigned next;
  };
  std::vector<Visit> open = {{context->root, 0}};
  context->root->marks |= mark;
  while (!open.empty()) {
    Visit& top = open.back();
    if (top.next == 4) {
      order.push_back(top.instruction);
      open.pop_back();
      continue;
    }
    // Advances before the push below, which can move the stack's storage and invalidate `top`.
    const unsigned slot = top.next++;
    if (!pso2Has(*top.instruction, slot)) continue;
    PSO2Instruction* source = top.instruction->source[slot];
    if (source->marks & mark) continue;
    source->marks |= mark;
    open.push_back({source, 0});
  }
  return true;
}

int PSO2AddSuccessor(PSO2Context* context, PSO2Instruction* instruction, PSO2Instruction* reader) {
  // Several slots of a reader can have this source; their calls follow each other, and only the first one adds it.
  PSO2Successor*& head = instruction->successors;
  if (head && head->instruction == reader) return 1;
  if (context->successorCount == context->successorCapacity) return !PSO2Error(context, 0x40003);
  PSO2Successor* entry = context->successorPool + context->successorCount++;
  *entry = {reader, head};
  head = entry;
  return 1;
}

// Rebuilds all lists, so it has to run again after the graph has changed. Readers that the root
// does not depend on are not entered.
int PSO2CreateSuccessorList(PSO2Context* context) {
  context->successorCount = 0;
  for (std::int32_t i = 0; i < context->instructionCount; ++i) context->instructions[i].successors = nullptr;
  const auto addToSources = [](PSO2Context* c, PSO2Instruction* i) {
    for (unsigned slot = 0; slot < 4; ++slot)
      if (pso2Has(*i, slot) && !PSO2AddSuccessor(c, i->source[slot], i)) return 0;
    return 1;
  };
  return PSO2DAGWalkPost(context, addToSources, 0);
}

// Producers come first in the walk, so the lengths of all sources are final when their reader is
// measured: sources of length 2 and 3 give 4.
int PSO2CalculateChainLength(PSO2Context* context) {
  const auto measure = [](PSO2Context*, PSO2Instruction* i) {
    int longest = 0;
    for (unsigned slot = 0; slot < 4; ++slot) longest = std::max(longest, PSO2IChainLength(i, slot));
    i->chainLength = static_cast<std::uint16_t>(longest + 1);
    return 1;
  };
  return PSO2DAGWalkPost(context, measure, 0);
}
