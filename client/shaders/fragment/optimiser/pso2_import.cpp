// Converts neutral instructions to the second optimiser's graph.
#include <algorithm>
#include <span>

#include "client/shaders/fragment/optimiser/pso2_graph.h"

namespace {

// Builds the select word of one operand: a bit for its source slot combined with the arrangement
// of the channels it reads.
std::uint32_t selectOf(const NeutralArgument& argument, bool alpha) {
  const std::uint8_t* c = argument.channel;
  // Only the first channel tells the constants apart, and a value other than zero or one becomes a
  // half.
  if (argument.isConstant()) return c[0] == NEUTRAL_ZERO ? pso2Zero : c[0] == NEUTRAL_ONE ? pso2One : pso2Half;
  // A slot number becomes a single bit, so slot 2 gives 4. The presubtract result occupies no slot
  // and has a bit of its own.
  std::uint32_t select = argument.slot == neutralPresubtract ? pso2Presub : 1u << argument.slot;
  // An alpha operand reads one channel. For RGB, equal first two channels are taken to mean that
  // one channel is replicated.
  if (alpha || c[0] == c[1]) return select | pso2Replicate(c[0]);
  // With replication excluded, the first channel alone identifies the arrangement: 0, 1 and 2
  // start the three rotations of xyz, and anything else is WZY.
  const std::uint32_t arrangement = c[0] == 0 ? PSO2_XYZ : c[0] == 1 ? PSO2_YZX : c[0] == 2 ? PSO2_ZXY : PSO2_WZY;
  // WZY reads w, z and y, hence 8 + 4 + 2 = 14. The others read x, y and z, hence 7.
  return select | pso2Read(arrangement == PSO2_WZY ? 14 : 7, arrangement);
}

// Table entry for a neutral operation. An empty entry has opcode 0, which compute() turns into an
// error.
struct Operation {
  std::uint16_t opcode;  // 0: not supported
  std::uint8_t operands;
};
// Indexed directly by rgbOp, so the order has to follow the neutral RGB operations and gaps need
// an empty entry.
constexpr Operation rgbOperations[] = {
    {PSO2_MAD, 3}, {PSO2_DP3, 2}, {PSO2_DP4, 2}, {PSO2_D2A, 3}, {PSO2_MIN, 2}, {PSO2_MAX, 2}, {},
    {PSO2_CND, 3}, {PSO2_CMP, 3}, {PSO2_FRC, 1}};
// Indexed by alphaOp in the same way. Entries 1 and 4 are empty, so computing either of them in
// the alpha half fails.
constexpr Operation alphaOperations[] = {{PSO2_MAD, 3},
                                         {},
                                         {PSO2_MIN, 2},
                                         {PSO2_MAX, 2},
                                         {},
                                         {PSO2_CND, 3},
                                         {PSO2_CMP, 3},
                                         {PSO2_FRC, 1},
                                         {PSO2_EX2, 1},
                                         {PSO2_LN2, 1},
                                         {PSO2_RCP, 1},
                                         {PSO2_RSQ, 1}};

// Packs scale and clamp into the form that deliver() stores in writeControl: the scale in the low
// three bits, and one flag for any nonzero clamp.
constexpr std::uint8_t outputStage(std::uint8_t scale, std::uint8_t clamp) {
  return static_cast<std::uint8_t>((scale & 7) | (clamp ? pso2Clamp : 0));
}

// Destination side of the RGB or alpha half of a pair: where a result goes, not how it is
// computed.
struct Half {
  std::uint16_t dest;
  // The mask holds register channels and outputs holds output channels. They are independent, so a
  // half may write either, both or neither.
  std::uint8_t mask, outputs, target;
  std::uint8_t stage;  // scale and clamp
  // Set when this half takes the result computed by the other one and so needs no computation of
  // its own.
  bool usesOtherHalf;
  // Filled in by deliver(). It stays null for a half that writes nothing, and the import then
  // skips its register update.
  PSO2Instruction* instruction = nullptr;

  bool writes() const { return mask || outputs; }
};

// Creates an instruction for an interpolated input, which has no operands and writes all four
// channels of the destination register.
bool add(PSO2Context* context, std::uint16_t opcode, std::uint8_t unit, std::uint32_t info, std::uint16_t to) {
  PSO2Instruction* i = PSO2GetNewInstruction(context);
  if (!i) return false;
  i->opcode = opcode;
  i->unitIndex = unit;
  i->inputInfo = static_cast<std::uint8_t>(info);
  pso2SetWriteMask(*i, 15);
  return PSO2RegisterUpdate(context, i, to, 15);
}

// Creates an instruction whose operands are 0 until the caller sets them.
PSO2Instruction* compute(PSO2Context* context, const Operation& operation) {
  // Opcode 0 comes from an empty table entry or from an operation number beyond the table, for
  // which the callers pass an empty Operation.
  if (!operation.opcode) {
    PSO2Error(context, 0x20001);
    return nullptr;
  }
  PSO2Instruction* i = PSO2GetNewInstruction(context);
  if (i) {
    i->opcode = operation.opcode;
    std::fill_n(i->select, 3, pso2Zero);
  }
  return i;
}

// Splits DP4 into DP3 and MAD. The scheduler combines them again if possible.
PSO2Instruction* splitDp4(PSO2Context* context, const NeutralAlu& pair, PSO2Instruction* three) {
  // The DP3 keeps the xyz operands that computeRgb() has already looked up. Its sum goes to x
  // alone, where the MAD below picks it up.
  three->opcode = PSO2_DP3;
  pso2SetWriteMask(*three, 1);
  PSO2Instruction* four = PSO2GetNewInstruction(context);
  if (!four) return nullptr;
  four->opcode = PSO2_MAD;
  // The alpha operands supply the fourth product, so the MAD computes w * w + DP3.
  for (unsigned a = 0; a < 2; ++a) {
    // Argument numbers above 18 are read as 18, which keeps the index inside the table.
    four->select[a] = selectOf(neutralAlphaArguments[std::min<unsigned>(pair.alphaArg[a], 18)], true);
    four->modifier[a] = pair.alphaMod[a];
  }
  if (!PSO2LookupSources(context, four, pair.rgbSrc, pair.alphaSrc, 2, {8, 8, 8}, pair.rgbPresub, pair.alphaPresub))
    return nullptr;
  // The search has to follow the lookup, which may have filled slots. A slot is taken if it holds
  // an instruction or a nonzero constant reference.
  unsigned slot = 0;
  while (slot < 3 && (pso2Has(*four, slot) || four->constantRef[slot])) ++slot;
  pso2SetSource(*four, slot, three);
  // The addend is the x channel of the DP3. If slot 2 was free, the select is 4 combined with a
  // replicated channel 0.
  four->select[2] = 1u << slot | pso2Replicate(0);
  return four;
}

PSO2Instruction* computeRgb(PSO2Context* context, const NeutralAlu& pair, bool taken) {
  // The bounds check comes before the index, so an unknown operation becomes an empty one and is
  // reported by compute().
  const Operation operation = pair.rgbOp < std::size(rgbOperations) ? rgbOperations[pair.rgbOp] : Operation{};
  // If the alpha half takes this result, only operations from DP3 to D2A are accepted. The test
  // relies on those values being adjacent.
  if (taken && (pair.rgbOp < NEUTRAL_RGB_DP3 || pair.rgbOp > NEUTRAL_RGB_D2A)) {
    PSO2Error(context, 0x10002);
    return nullptr;
  }
  PSO2Instruction* i = compute(context, operation);
  if (!i) return nullptr;
  for (unsigned a = 0; a < operation.operands; ++a) {
    i->select[a] = selectOf(neutralRgbArguments[pair.rgbArg[a] & 31], false);
    i->modifier[a] = pair.rgbMod[a];
  }
  // Operands are needed only in channels that reach a register or an output. Mask 1 with output
  // mask 4 asks for channels 5.
  const std::uint8_t result = pair.rgbWriteMask | pair.rgbOutMask;
  std::uint8_t wanted[3] = {result, result, result};
  // A dot product reads x, y and z however few channels it writes. The w product of a DP4 is added
  // by splitDp4().
  if (pair.rgbOp == NEUTRAL_RGB_DP3 || pair.rgbOp == NEUTRAL_RGB_DP4) std::fill_n(wanted, 3, std::uint8_t{7});
  // D2A reads x and y of its first two operands and z of the third, whatever channels are written.
  if (pair.rgbOp == NEUTRAL_RGB_D2A) wanted[0] = wanted[1] = 3, wanted[2] = 4;
  if (!PSO2LookupSources(context, i, pair.rgbSrc, pair.alphaSrc, operation.operands, wanted, pair.rgbPresub,
                         pair.alphaPresub))
    return nullptr;
  // For DP4 the caller gets the final MAD, not the instruction created here, which becomes its
  // source.
  return pair.rgbOp == NEUTRAL_RGB_DP4 ? splitDp4(context, pair, i) : i;
}

// Alpha operations have scalar operands, so each lookup asks for channel 8 only, whichever channel
// the select replicates.
PSO2Instruction* computeAlpha(PSO2Context* context, const NeutralAlu& pair) {
  const Operation operation = pair.alphaOp < std::size(alphaOperations) ? alphaOperations[pair.alphaOp] : Operation{};
  PSO2Instruction* i = compute(context, operation);
  if (!i) return nullptr;
  for (unsigned a = 0; a < operation.operands; ++a) {
    i->select[a] = selectOf(neutralAlphaArguments[std::min<unsigned>(pair.alphaArg[a], 18)], true);
    i->modifier[a] = pair.alphaMod[a];
  }
  return PSO2LookupSources(context, i, pair.rgbSrc, pair.alphaSrc, operation.operands, {8, 8, 8}, pair.rgbPresub,
                           pair.alphaPresub)
             ? i
             : nullptr;
}

// Connects a result to its own half, to the other half, or to both. Scale and clamp are applied once if they are the
// same; otherwise by separate moves.
bool deliver(PSO2Context* context, PSO2Instruction* result, Half (&halves)[2], unsigned native, bool toOwn,
             bool toOther) {
  // Own is the half that the result belongs to, which need not be the half whose operation
  // computed it.
  Half &own = halves[native], &other = halves[native ^ 1];
  std::uint8_t stage = toOwn ? own.stage : other.stage;
  // Different stages cannot share one instruction, so the result stays unscaled. With own stage 1
  // and other stage 2, both halves get a move. With own stage 0, only the other half does.
  if (toOwn && toOther && stage != other.stage) stage = 0;
  const bool direct = toOwn && own.stage == stage;
  std::uint8_t mask = direct ? own.mask : 0;
  // A move needs a register channel to read even if the own half writes only outputs or nothing,
  // so w or x is written for it.
  if (!mask && (toOther || !direct)) mask = native ? 8 : 1;
  result->writeControl = stage;
  pso2SetWriteMask(*result, mask);
  const auto give = [&](Half& half, bool itself) {
    PSO2Instruction* i = result;
    if (!itself) {
      if (!(i = PSO2GetNewInstruction(context))) return false;
      // The move replicates the lowest channel that the result writes: mask 6 gives channel 1,
      // mask 8 gives channel 3.
      pso2MakeMove(*i, pso2Replicate(static_cast<unsigned>(std::countr_zero(mask))));
      pso2SetSource(*i, 0, result);
      // A stage already applied by the result must not be applied again, or a scale by two would
      // become a scale by four.
      i->writeControl = half.stage == stage ? 0 : half.stage;
      pso2SetWriteMask(*i, half.mask);
    }
    i->outputs = half.outputs;
    // Limited to 0 to 3 because trimOutputs() uses the target as an index.
    i->target = half.target & 3;
    half.instruction = i;
    return true;
  };
  // The own half can use the result itself, while the other half always gets a move. A half that
  // does not want the result counts as done.
  return (!toOwn || give(own, direct)) && (!toOther || give(other, false));
}

// The output list has a fixed capacity, and a full list fails the import.
bool append(PSO2Context* context, PSO2Instruction* i) {
  if (context->outputCount == context->outputCapacity) return !PSO2Error(context, 0x10001);
  context->outputs[context->outputCount++] = i;
  return true;
}

bool tavikImportALUPair(PSO2Context* context, const NeutralAlu& pair) {
  // The alpha half uses bit 8 in both masks, apart from the RGB bits 1, 2 and 4. Depth counts as
  // one of its outputs.
  Half halves[2] = {
      {pair.rgbDst, pair.rgbWriteMask, pair.rgbOutMask, pair.rgbTarget, outputStage(pair.rgbScale, pair.rgbClamp),
       pair.rgbOp == NEUTRAL_RGB_REP},
      {pair.alphaDst, static_cast<std::uint8_t>(pair.alphaWrite ? 8 : 0),
       static_cast<std::uint8_t>((pair.alphaOut ? 8 : 0) | (pair.depthOut ? pso2Depth : 0)), pair.alphaTarget,
       outputStage(pair.alphaScale, pair.alphaClamp), pair.alphaOp == NEUTRAL_ALPHA_DP}};
  for (unsigned h = 0; h < 2; ++h) {
    // A computation is needed if its own half writes the result or the other half borrows it. With
    // alpha taking a DP3 and an RGB mask of 0, the RGB operation still runs.
    const bool own = halves[h].writes() && !halves[h].usesOtherHalf,
               other = halves[h ^ 1].writes() && halves[h ^ 1].usesOtherHalf;
    if (!own && !other) continue;
    PSO2Instruction* result = h ? computeAlpha(context, pair) : computeRgb(context, pair, other);
    // The result of DP4 belongs to the alpha half, others to the half that computes them.
    const unsigned native = h || pair.rgbOp == NEUTRAL_RGB_DP4;
    // For a DP4 computed in the RGB pass the native half is alpha, so the two wishes change
    // places.
    if (!result || !deliver(context, result, halves, native, native == h ? own : other, native == h ? other : own))
      return false;
  }
  // Registers are updated only after both halves have looked up their operands, so the alpha half
  // does not read what the RGB half of the same pair writes.
  for (const Half& half : halves)
    if (half.instruction && (!PSO2RegisterUpdate(context, half.instruction, half.dest, half.mask) ||
                             (half.outputs && !append(context, half.instruction))))
      return false;
  return true;
}

bool tavikImportTexture(PSO2Context* context, const NeutralTexture& tex) {
  constexpr std::uint16_t opcodes[] = {0, PSO2_TEX, PSO2_KIL, PSO2_TXP, PSO2_TXB};
  if (tex.texOp == NEUTRAL_TEX_NONE) return true;
  PSO2Instruction* i = PSO2GetNewInstruction(context);
  if (!i) return false;
  // Checked before the table is indexed with texOp below.
  if (tex.texOp >= std::size(opcodes)) return !PSO2Error(context, 0x20001);
  i->opcode = opcodes[tex.texOp];
  i->unitIndex = tex.texUnit;
  // Bits that are clear in texNoWrite become the coordinate channels to read: 8 gives 7, which is
  // x, y and z.
  const std::uint8_t channels = ~tex.texNoWrite & 15;
  i->select[0] = 1 | pso2Read(channels, PSO2_XYZ);
  const std::uint16_t coordinate[3] = {tex.texCoord, tex.texCoord, tex.texCoord};
  // The coordinate is passed as both RGB and alpha source because the channels may include w.
  // Nothing is looked up if no channel is read.
  if (channels && !PSO2LookupSources(context, i, coordinate, coordinate, 1, {channels, 0, 0}, 0, 0)) return false;
  // KIL writes no register that a later instruction could read, so it joins the outputs to stay
  // reachable from the root.
  if (i->opcode == PSO2_KIL) return append(context, i);
  pso2SetWriteMask(*i, 15);
  return PSO2RegisterUpdate(context, i, tex.texDst, 15);
}

bool tavikImportInput(PSO2Context* context, const NeutralInput& input) {
  // Rejects values outside the ranges that the packing below can represent.
  if (input.routeTexEnable > 1 || input.routeColorMode > 3) return !PSO2Error(context, 0x20007);
  // An input may yield a coordinate, a colour, both or neither. Colour modes 1, 2 and 3 become 0,
  // 2 and 4, which leaves bit 0 for routeColorAdjust.
  return (!input.routeTexEnable ||
          add(context, PSO2_SET, input.routeTexSet, input.routeTexAdjust, input.routeTexDest)) &&
         (!input.routeColorMode || add(context, PSO2_COLOUR, input.routeColor,
                                       (input.routeColorMode * 2u - 2) | input.routeColorAdjust, input.routeColorDest));
}

// Keeps only the last write to each output channel.
bool trimOutputs(PSO2Context* context) {
  // Channels of each target that no later instruction has written. Walking backwards lets the last
  // write claim them first.
  std::uint8_t needed[4] = {15, 15, 15, 15};
  // Depth is tracked once for all targets.
  std::uint8_t depth = pso2Depth;
  std::int32_t kept = context->outputCount;
  for (std::int32_t at = context->outputCount; at-- > 0;) {
    PSO2Instruction* i = context->outputs[at];
    if (i->opcode != PSO2_KIL) {
      std::uint8_t& channels = needed[i->target & 3];
      // If a write of channels 15 is followed by one of 7 to the same target, the later keeps 7
      // and the earlier only 8.
      i->outputs &= channels | depth;
      channels &= ~i->outputs;
      depth &= ~i->outputs;
      if (!i->outputs) continue;
    }
    // Survivors gather at the end of the array in their original order. This cannot overwrite an
    // unvisited entry, because kept never falls below the current index.
    context->outputs[--kept] = i;
  }
  // The survivors occupy the entries from kept to the old count, so the difference is their
  // number.
  context->outputCount -= kept;
  std::copy_n(context->outputs + kept, context->outputCount, context->outputs);
  // A program without any output or KIL left is an error.
  return context->outputCount || !PSO2Error(context, 0x20002);
}

// Connects the outputs to collectors, each of which also reads the previous one.
bool collect(PSO2Context* context) {
  for (std::int32_t at = 0; at < context->outputCount;) {
    PSO2Instruction* collector = PSO2GetNewInstruction(context);
    if (!collector) return false;
    collector->opcode = PSO2_COLLECTOR;
    unsigned slot = 0;
    // The previous collector takes slot 0, so the first one holds four outputs and later ones
    // three. Eight outputs give groups of 4, 3 and 1.
    if (context->root) pso2SetSource(*collector, slot++, context->root);
    for (; slot < 4 && at < context->outputCount; ++slot, ++at) {
      PSO2Instruction* output = context->outputs[at];
      pso2SetSource(*collector, slot, output);
      // A temporary instruction with only the outputs set leaves the register mask out of the
      // channels that the collector reads.
      const std::uint32_t channels = pso2ResultChannels({.outputs = output->outputs});
      collector->select[slot] = 1u << slot | pso2Read(channels, PSO2_XYZ);
    }
    // The last collector becomes the root, from which the earlier ones and all outputs can be
    // reached.
    context->root = collector;
  }
  return true;
}

}  // namespace

const PSO2Machine tavikinterface = {tavikImportALUPair, tavikImportTexture, tavikImportInput, tavikExportProgram};

int PSO2ImportProgram(PSO2Context* context) {
  const PSO2Machine& machine = *context->machine;
  // The first slot of the program holds the header, so instructions start one later, and the count
  // leaves the header out.
  for (const NeutralInstruction& slot : std::span(context->program + 1, context->program->header.count)) {
    // Program order matters, since each import looks up registers that earlier ones have updated.
    // A slot of no known kind fails the import.
    const bool done = slot.kind == NEUTRAL_INPUT     ? machine.importInput(context, slot.input)
                      : slot.kind == NEUTRAL_TEXTURE ? machine.importTexture(context, slot.tex)
                                                     : slot.isAlu() && machine.importALUPair(context, slot.alu);
    if (!done) return 0;
  }
  // Trimming comes first, so collectors are linked only to outputs that remain.
  return trimOutputs(context) && collect(context);
}
