// Conversion between neutral instructions and dependency records, and the canonical form of records.
#include "client/shaders/fragment/optimiser/depend.h"

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>
#include <utility>

// Turns neutral instructions into dependency records and back, and brings records into a form in
// which equal calculations look alike. tavikPSOptInitDependNeutral builds the records with
// dependRecordOf and makes them canonical; tavikPSOptUpdateProgramNeutral writes them back through
// instructionOf. Both directions share the tables of argument codes and operations. Read masks and
// argument flags are derived from the operands, so code that changes an ALU record has to call
// refreshDepend or tavikPSOptUpdateInputs before anything relies on them.
const std::uint32_t tavikPSOptStd0Opnd = OPERAND_ZERO;
const std::uint32_t tavikPSOptStd1Opnd = OPERAND_ONE;

namespace {

// ---- Argument codes ------------------------------------------------------------------------------------------------

constexpr std::uint8_t rotations[4][3] = {{0, 1, 2}, {1, 2, 0}, {2, 0, 1}, {3, 2, 1}};

// Channels {1, 2, 0} match rotation 1 and give channel mask 7 with a 1 at bit 24; {3, 2, 1} is
// rotation 3 with mask 14, which has w in place of x. Three equal channels collapse into one
// channel bit. A result of 0 means that no rotation fits.
constexpr std::uint32_t describe(const NeutralArgument& argument, unsigned width) {
  const std::uint8_t* c = argument.channel;
  if (argument.isConstant()) return OPERAND_ZERO + (static_cast<std::uint32_t>(c[0] - NEUTRAL_ZERO) << 16);
  if (width == 1 || (c[0] == c[1] && c[0] == c[2])) return operandOf(argument.slot, 1u << c[0]);
  for (unsigned r = 0; r < 4; ++r)
    if (std::equal(c, c + 3, rotations[r])) return operandOf(argument.slot, r == 3 ? 14 : 7) | r << 24;
  return 0;
}

// Converts argument codes to operands and back. The key leaves out an operand's sets and modifiers.
template <std::size_t Count>
struct ArgumentTable {
  // Argument codes have five bits, so 32 cannot be one of them.
  static constexpr std::uint8_t none = 32;
  std::uint32_t operand[Count];
  std::uint8_t code[512];

  // Channels sit above two bits of rotation and two of source. Modifiers can be left out because
  // encode stores them apart from the code.
  static constexpr unsigned key(std::uint32_t o) {
    return operandChannels(o) << 4 | operandRotation(o) << 2 | operandSource(o);
  }
  constexpr explicit ArgumentTable(const NeutralArgument (&arguments)[Count]) : operand(), code() {
    std::fill(std::begin(code), std::end(code), none);
    for (std::size_t i = 0; i < Count; ++i) {
      // Count tells the tables apart: 32 entries are RGB arguments with three components, another
      // size means arguments with one.
      operand[i] = describe(arguments[i], Count == 32 ? 3 : 1);
      code[key(operand[i])] = static_cast<std::uint8_t>(i);
    }
  }
};
constexpr ArgumentTable rgbArguments(neutralRgbArguments);
constexpr ArgumentTable alphaArguments(neutralAlphaArguments);

// ---- Operations ----------------------------------------------------------------------------------------------------

struct Operation {
  std::uint8_t op, arguments;
};
// An entry's index is the operation's code in the instruction, so the order of both tables must
// not change.
constexpr Operation rgbOperations[] = {{DEPEND_MAD, 3}, {DEPEND_DP3, 2}, {DEPEND_DP4, 2},       {DEPEND_D2A, 3},
                                       {DEPEND_MIN, 2}, {DEPEND_MAX, 2}, {DEPEND_NONE, 0},      {DEPEND_CND, 3},
                                       {DEPEND_CMP, 3}, {DEPEND_FRC, 1}, {DEPEND_OTHER_HALF, 0}};
constexpr Operation alphaOperations[] = {{DEPEND_MAD, 3},  {DEPEND_OTHER_HALF, 0}, {DEPEND_MIN, 2}, {DEPEND_MAX, 2},
                                         {DEPEND_NONE, 0}, {DEPEND_CND, 3},        {DEPEND_CMP, 3}, {DEPEND_FRC, 1},
                                         {DEPEND_EX2, 1},  {DEPEND_LN2, 1},        {DEPEND_RCP, 1}, {DEPEND_RSQ, 1}};

// The code field has four bits but the tables are shorter, so codes past the end, 11 to 15 for
// RGB, count as no operation.
template <std::size_t Count>
Operation operationOf(const Operation (&table)[Count], std::uint8_t code) {
  return code < Count ? table[code] : Operation{DEPEND_NONE, 0};
}
// False: the half does not support the operation.
template <std::size_t Count>
bool codeOf(const Operation (&table)[Count], std::uint16_t op, std::uint8_t& code) {
  const auto* found = std::ranges::find(table, op, &Operation::op);
  code = static_cast<std::uint8_t>(found - table);
  // DEPEND_NONE is refused although the tables contain it. Idle halves are written as the
  // DEPEND_MAD that clearHalf gives them.
  return found != std::end(table) && op != DEPEND_NONE;
}

bool scaleCode(float scale, std::uint8_t& code) {
  const float* found = std::ranges::find(neutralScales, scale);
  code = static_cast<std::uint8_t>(found - neutralScales);
  return found != std::end(neutralScales);
}
// An unknown code gives scale 0 instead of a read past the table.
float scaleOf(std::uint8_t code) { return code < std::size(neutralScales) ? neutralScales[code] : 0; }

// Arguments from `count` on become OPERAND_ZERO whatever their codes are, so leftover codes do not
// look like reads. A code that the table lacks is marked with ~0u. Modifiers go to bits 28 and 29.
template <std::size_t Count>
void decode(DependHalf& half, const ArgumentTable<Count>& table, const std::uint8_t (&codes)[3],
            const std::uint8_t (&modifiers)[3], unsigned count) {
  std::ranges::fill(half.operand, OPERAND_ZERO);
  for (unsigned i = 0; i < count; ++i)
    half.operand[i] = codes[i] < Count ? table.operand[codes[i]] | (modifiers[i] & 3u) << 28 : ~0u;
}

// Undoes decode. All three operands need a code, including those that the operation ignores.
template <std::size_t Count>
bool encode(const DependHalf& half, const ArgumentTable<Count>& table, std::uint8_t (&codes)[3],
            std::uint8_t (&modifiers)[3]) {
  for (unsigned i = 0; i < 3; ++i) {
    codes[i] = table.code[table.key(half.operand[i])];
    modifiers[i] = half.operand[i] >> 28 & 3;
    if (codes[i] == table.none) return false;
  }
  return true;
}

// Needs a cleared record, as flags are only added. Slots 0 to 2 take the RGB half's registers and
// slots 3 to 5 the alpha half's. The alpha half's output mask uses 8 for alpha and 16 for depth.
void readAlu(DependRecord& record, const NeutralAlu& pair) {
  record.recordKind = DEPEND_ALU;
  std::copy_n(pair.rgbSrc, 3, record.sourceReg);
  std::copy_n(pair.alphaSrc, 3, record.sourceReg + 3);
  DependHalf &rgb = record.half[0], &alpha = record.half[1];

  const Operation rgbOperation = operationOf(rgbOperations, pair.rgbOp);
  rgb.dest = pair.rgbDst;
  rgb.writeMask = pair.rgbWriteMask & 7;
  rgb.target = pair.rgbTarget;
  rgb.outputMask = pair.rgbOutMask & 7;
  rgb.op = rgbOperation.op;
  rgb.presubOp = pair.rgbPresub;
  rgb.scale = scaleOf(pair.rgbScale);
  if (pair.rgbClamp) rgb.flags |= DEPEND_CLAMP;
  decode(rgb, rgbArguments, pair.rgbArg, pair.rgbMod, rgbOperation.arguments);

  const Operation alphaOperation = operationOf(alphaOperations, pair.alphaOp);
  alpha.dest = pair.alphaDst;
  alpha.writeMask = pair.alphaWrite ? 8 : 0;
  alpha.target = pair.alphaTarget;
  alpha.outputMask = static_cast<std::uint16_t>((pair.alphaOut ? 8 : 0) | (pair.depthOut ? 16 : 0));
  alpha.op = alphaOperation.op;
  alpha.presubOp = pair.alphaPresub;
  alpha.scale = scaleOf(pair.alphaScale);
  if (pair.alphaClamp) alpha.flags |= DEPEND_CLAMP;
  // DP4 in the RGB half reads the fourth factors from the alpha half's arguments.
  decode(alpha, alphaArguments, pair.alphaArg, pair.alphaMod,
         std::max<unsigned>(alphaOperation.arguments, rgb.op == DEPEND_DP4 ? 2 : 0));
}

// Tests a range of enumerators, so an operation added between DEPEND_MIN and DEPEND_FRC counts as
// channel-wise.
bool isChannelWise(std::uint16_t op) { return op == DEPEND_MAD || (op >= DEPEND_MIN && op <= DEPEND_FRC); }

// ---- Reads ---------------------------------------------------------------------------------------------------------

// Source channels of an operand on which the result depends.
unsigned channelsRead(const DependHalf& half, unsigned index, unsigned wanted) {
  const std::uint32_t o = half.operand[index];
  const unsigned channels = operandChannels(o);
  // The three-channel masks 7 and 14 both contain 6, single channels do not. A single channel
  // supplies every component, so it is read whatever is wanted.
  if ((channels & 6) != 6) return channels;
  // With rotation 1 (y, z, x) and only x wanted, the operand reads lane 1, which gives mask 2.
  const unsigned used = componentsUsed(half, index, wanted);
  unsigned read = 0;
  for (unsigned c = 0; c < 3; ++c)
    if (used >> c & 1) read |= 1u << operandLane(o, c);
  return read;
}

// Collects reads for the half that needs a result, which is not always the half that holds the
// operands. A half that takes the other's result thus carries the other's sources too. Bits are
// only added, so tavikPSOptUpdateInputs has to clear the masks first.
class ReadMasks {
 public:
  explicit ReadMasks(DependRecord& record) : record_(record) {}

  // Adds everything that the result of half `from` depends on to the reads of half `to`.
  void addResult(unsigned from, DependHalf& to, unsigned wanted) {
    const DependHalf& half = record_.half[from];
    for (unsigned i = 0; i < 3; ++i) addOperand(from, i, to, wanted);
    if (from == RGB_HALF && half.op == DEPEND_DP4)
      for (unsigned i = 0; i < 2; ++i) addOperand(ALPHA_HALF, i, to, 8);
  }

  // Records whether an operand reads the presub result of the RGB or the alpha set, whichever half
  // the operand is in.
  bool presubUsed[2] = {};

 private:
  void addOperand(unsigned from, unsigned index, DependHalf& to, unsigned wanted) {
    const std::uint32_t o = record_.half[from].operand[index];
    if (isConstantOperand(o)) return;
    const auto channels = static_cast<std::uint16_t>(channelsRead(record_.half[from], index, wanted));
    const std::uint16_t rgb = channels & 7, alpha = channels & 8;
    const bool ofAlpha = &to == &record_.half[ALPHA_HALF];
    if (ofAlpha ? rgb : alpha) to.flags |= DEPEND_READS_OTHER_SET;
    if (!isPresub(o)) {
      // Rotation 3 takes w from the alpha registers and z and y from the RGB registers under one
      // source number, which ties the slots of both sets together.
      if (operandRotation(o) == 3) to.flags |= DEPEND_BOTH_SETS;
      to.rgbSetReads[operandSource(o)] |= rgb;
      to.alphaSetReads[operandSource(o)] |= alpha;
      return;
    }
    if (ofAlpha ? rgb : alpha) to.flags |= DEPEND_OTHER_PRESUB;
    presubUsed[RGB_HALF] |= rgb != 0;
    presubUsed[ALPHA_HALF] |= alpha != 0;
    // A presub operand reads slot 0, and slot 1 only if the presub operation of that set needs it.
    // The operation comes from the set's own half, not from the half that reads the result.
    for (unsigned slot = 0; slot < 2; ++slot) {
      if (!slot || presubReadsB(static_cast<std::uint8_t>(record_.half[0].presubOp))) {
        to.rgbSetReads[slot] |= rgb;
        to.presubRgbReads[slot] |= rgb;
      }
      if (!slot || presubReadsB(static_cast<std::uint8_t>(record_.half[1].presubOp))) {
        to.alphaSetReads[slot] |= alpha;
        to.presubAlphaReads[slot] |= alpha;
      }
    }
  }

  DependRecord& record_;
};

// An argument counts as moved if a result component may come from another channel. Result y (2)
// from an operand that has only x (1) leaves 2 & ~1 = 2, so it is moved.
void updateArgumentFlags(DependHalf& half) {
  const unsigned channels = resultChannels(half);
  for (unsigned i = 0; i < 3; ++i) {
    const std::uint32_t o = half.operand[i];
    unsigned flags = 0;
    if (isConstantOperand(o)) {
      constexpr std::uint8_t constants[] = {DEPEND_ARG_ZERO, DEPEND_ARG_HALF, DEPEND_ARG_ONE};
      // describe stores the constants 0, 1/2 and 1 as 0, 1 and 2 in the low channel bits.
      flags = constants[operandChannels(o) & 3];
    } else {
      if (operandRotation(o) || channels & ~operandChannels(o)) flags |= DEPEND_ARG_MOVED;
      if (isPresub(o)) flags |= DEPEND_ARG_PRESUB;
    }
    if (o & OPERAND_NEGATE) flags |= DEPEND_ARG_NEGATE;
    if (o & OPERAND_ABSOLUTE) flags |= DEPEND_ARG_ABSOLUTE;
    half.argFlags[i] = static_cast<std::uint16_t>(flags);
  }
}

// ---- Canonical form ------------------------------------------------------------------------------------------------

bool shareEqualSources(DependRecord& record) {
  // Only the sets that the operand reads have to match. With RGB registers {5, 2, 5}, an operand
  // that reads only RGB from slot 2 can use slot 0, whatever the alpha registers are.
  const auto sameRegister = [&](std::uint32_t o, unsigned i, unsigned j) {
    return (!(o & OPERAND_RGB_SET) || record.sourceReg[i] == record.sourceReg[j]) &&
           (!(o & OPERAND_ALPHA_SET) || record.sourceReg[i + 3] == record.sourceReg[j + 3]);
  };
  bool changed = false;
  for (DependHalf& half : record.half)
    for (std::uint32_t& o : half.operand)
      for (unsigned j = 0; isRegisterOperand(o) && j < operandSource(o); ++j)
        if (sameRegister(o, operandSource(o), j)) {
          // The lower source number also ends the loop over j, whose limit is the operand's own
          // source.
          o = (o & ~OPERAND_SOURCE) | j;
          changed = true;
        }
  return changed;
}

// Replaces an operation that computes the absolute value of A, such as max(A, -A), by a move.
void makeAbsolute(DependHalf& half) {
  half.op = DEPEND_MAD;
  // The sign is dropped because |-A| equals |A|, so either order of the two opposites gives the
  // same move. Scale and clamp stay in force.
  half.operand[0] = (half.operand[0] & ~OPERAND_NEGATE) | OPERAND_ABSOLUTE;
  half.operand[1] = OPERAND_ONE;
  half.operand[2] = OPERAND_ZERO;
}

// Brings a * b + c into one form. The steps build on each other: a zero product goes first, then a
// constant factor moves to b, then b gives up its sign, and the last two tests rely on b being
// exactly OPERAND_ONE.
void arrangeMultiplyAdd(DependHalf& half, bool scaleIsFree) {
  std::uint32_t &a = half.operand[0], &b = half.operand[1], &c = half.operand[2];
  // Ignores modifiers, so a negated zero is still zero.
  const auto is = [](std::uint32_t o, std::uint32_t constant) { return (o & OPERAND_CHANNELS) == constant; };
  if (is(a, OPERAND_ZERO) || is(b, OPERAND_ZERO)) {
    a = c;
    b = OPERAND_ONE;
    c = OPERAND_ZERO;
  }
  // 1 * r becomes r * 1.
  if (isConstantOperand(a) && b != OPERAND_ONE) std::swap(a, b);
  // a * -b equals -a * b, so a factor of -1 becomes exactly OPERAND_ONE.
  if (b & OPERAND_NEGATE) {
    a ^= OPERAND_NEGATE;
    b ^= OPERAND_NEGATE;
  }
  // 1/2 + r becomes r + 1/2, which leaves the constant in c.
  if (!is(c, OPERAND_ZERO) && b == OPERAND_ONE && isConstantOperand(a)) std::swap(a, c);
  // r + r at scale 1 becomes r at scale 2; scale 4 can still become 8, but 8 is not doubled. If
  // the other half takes this result before the scale, it would get r instead of 2r, so the sum
  // stays.
  if (a == c && b == OPERAND_ONE && !is(a, OPERAND_ZERO) && half.scale < 8 && scaleIsFree) {
    c = OPERAND_ZERO;
    half.scale *= 2;
  }
}

// Relies on argFlags, so tavikPSOptUpdateInputs must have run since the operands last changed.
void classifyCopy(DependHalf& half) {
  if (half.op != DEPEND_MAD || half.scale != 1 || half.flags & DEPEND_CLAMP) return;
  const auto inPlace = [&](unsigned i) { return !(half.argFlags[i] & (DEPEND_ARG_MOVED | DEPEND_ARG_PRESUB)); };
  const std::uint32_t a = half.operand[0], b = half.operand[1];
  // The copy flags below describe the modifiers of a alone, so b has to be a constant or have the
  // same absolute bit.
  if (inPlace(0) && inPlace(1) && half.argFlags[2] & DEPEND_ARG_ZERO &&
      (isConstantOperand(b) || !((a ^ b) & OPERAND_ABSOLUTE))) {
    half.flags |= DEPEND_PRODUCT;
    if (a & OPERAND_ABSOLUTE) half.flags |= DEPEND_COPY_ABSOLUTE;
    if (a & OPERAND_NEGATE) half.flags |= DEPEND_COPY_NEGATED;
  }
  if (inPlace(0) && inPlace(2) && b == OPERAND_ONE) half.flags |= DEPEND_SUM;
  // Both flags together mean a * 1 + 0.
  if (half.flags & DEPEND_PRODUCT && half.flags & DEPEND_SUM) half.flags |= DEPEND_COPY;
}

// If only one component of an operand is used, makes the operand read only the source channel of that one.
void readOneChannel(std::uint32_t& o, unsigned component) {
  // An operand w, z, y that feeds only x becomes plain w and no longer reads RGB registers. The
  // modifiers are put back because the operand is built anew.
  if (!isConstantOperand(o) && (operandChannels(o) & 6) == 6)
    o = operandOf(operandSource(o), 1u << rotations[operandRotation(o)][component]) | (o & OPERAND_MODIFIERS);
}
void readOneChannel(DependHalf& half) {
  const unsigned written = resultChannels(half);
  if (written != 1 && written != 2 && written != 4) return;
  for (std::uint32_t& o : half.operand) readOneChannel(o, written / 2);  // 1, 2, 4 are x, y, z
}

// `resultTaken`: the other half reads this half's result before its scale.
void arrange(DependHalf& half, bool resultTaken) {
  const std::uint32_t a = half.operand[0], b = half.operand[1];
  // True if a and b differ only in their sign, for example r and -r.
  const bool opposites = (a ^ b) == OPERAND_NEGATE;
  if (!isConstantOperand(a) && opposites &&
      (half.op == DEPEND_MAX || (half.op == DEPEND_CMP && half.operand[2] == a && !(a & OPERAND_ABSOLUTE))))
    makeAbsolute(half);
  // Comes after makeAbsolute so that the move made there is arranged as well.
  if (half.op == DEPEND_MAD) arrangeMultiplyAdd(half, !resultTaken);
  // A half that takes this result wants all three components, so the operands must keep their
  // channels then.
  if (isChannelWise(half.op) && !resultTaken) readOneChannel(half);
  // D2A uses only z of its third operand, see componentsUsed.
  if (half.op == DEPEND_D2A) readOneChannel(half.operand[2], 2);
  // The constants 0, 1/2 and 1 are their own absolute values and zero needs no sign. Without these
  // bits, exact comparisons such as those in isMove find them.
  for (std::uint32_t& o : half.operand) {
    if (!isConstantOperand(o)) continue;
    o &= ~OPERAND_ABSOLUTE;
    if ((o & OPERAND_CHANNELS) == OPERAND_ZERO) o &= ~OPERAND_NEGATE;
  }
}

std::uint16_t writtenSource(std::uint16_t reg) { return reg == dependNoRegister ? neutralUnusedSource : reg; }

// The calls in the return expression also write the codes, and they stop at the first failure,
// which leaves the pair incomplete. hazardAfter is not set here.
bool writeAlu(const DependRecord& record, NeutralAlu& pair) {
  const DependHalf &rgb = record.half[0], &alpha = record.half[1];
  pair.kind = NEUTRAL_ALU;
  for (unsigned i = 0; i < 3; ++i) {
    pair.rgbSrc[i] = writtenSource(record.sourceReg[i]);
    pair.alphaSrc[i] = writtenSource(record.sourceReg[i + 3]);
  }
  pair.rgbDst = rgb.dest;
  pair.rgbWriteMask = rgb.writeMask & 7;
  pair.rgbOutMask = rgb.outputMask & 7;
  pair.rgbTarget = static_cast<std::uint8_t>(rgb.target);
  pair.rgbPresub = static_cast<std::uint8_t>(rgb.presubOp);
  pair.rgbClamp = rgb.flags & DEPEND_CLAMP ? 1 : 0;
  pair.alphaDst = alpha.dest;
  pair.alphaWrite = alpha.writeMask & 8 ? 1 : 0;
  pair.alphaOut = alpha.outputMask & 8 ? 1 : 0;
  pair.depthOut = alpha.outputMask & 16 ? 1 : 0;
  pair.alphaTarget = static_cast<std::uint8_t>(alpha.target);
  pair.alphaPresub = static_cast<std::uint8_t>(alpha.presubOp);
  pair.alphaClamp = alpha.flags & DEPEND_CLAMP ? 1 : 0;
  return codeOf(rgbOperations, rgb.op, pair.rgbOp) && codeOf(alphaOperations, alpha.op, pair.alphaOp) &&
         scaleCode(rgb.scale, pair.rgbScale) && scaleCode(alpha.scale, pair.alphaScale) &&
         encode(rgb, rgbArguments, pair.rgbArg, pair.rgbMod) &&
         encode(alpha, alphaArguments, pair.alphaArg, pair.alphaMod);
}

NeutralInput writeInput(const DependRecord& record) {
  const DependHalf &colour = record.half[0], &set = record.half[1];
  // Takes off the offset that dependRecordOf adds, so 0xC002 becomes 2.
  const auto low = [](std::uint16_t reg) {
    return static_cast<std::uint8_t>(reg == dependNoRegister ? 0 : reg & 0xFF);
  };
  NeutralInput input = {};
  input.kind = NEUTRAL_INPUT;
  input.routeTexDest = set.dest;
  input.routeColorDest = colour.dest;
  input.routeTexSet = low(record.sourceReg[3]);
  input.routeTexEnable = isLive(set);
  input.routeColor = low(record.sourceReg[0]);
  // Records keep colour mode 1 as writeMode 0, so a live colour with 0 goes back to 1.
  input.routeColorMode = static_cast<std::uint8_t>(!isLive(colour) ? 0 : colour.writeMode ? colour.writeMode : 1);
  input.routeTexAdjust = set.scale != 1;
  input.routeColorAdjust = colour.scale != 1;
  return input;
}

NeutralTexture writeTexture(const DependRecord& record) {
  const DependHalf& half = record.half[0];
  NeutralTexture tex = {};
  tex.kind = NEUTRAL_TEXTURE;
  tex.texDst = half.dest;
  tex.texCoord = record.sourceReg[0];
  // The operation is in the low byte and the unit in the high byte: 0x0302 is operation 2 on unit
  // 3. A dead instruction keeps both at 0.
  if (isLive(half)) {
    tex.texOp = half.op & 0xFF;
    tex.texUnit = static_cast<std::uint8_t>(half.op >> 8);
  }
  // Texture records keep the complement of texNoWrite as their read mask, so a mask of 7 gives 8.
  tex.texNoWrite = static_cast<std::uint8_t>(~half.rgbSetReads[0] & 15);
  return tex;
}

}  // namespace

// Gives the lane, 0 to 3 for x to w, that supplies a component. With a single channel the
// component does not matter: mask 8 gives lane 3. Constants must not be passed, as their channel
// bits hold the constant's number.
unsigned operandLane(std::uint32_t operand, unsigned component) {
  const unsigned channels = operandChannels(operand);
  return (channels & 6) == 6 ? rotations[operandRotation(operand)][component]
                             : static_cast<unsigned>(std::countr_zero(channels));
}

// Returns 0 if no rotation has these lanes in this order, so the result has to be tested. Lanes
// {1, 1, 1} give the single channel y.
std::uint32_t operandOfLanes(unsigned source, const std::uint8_t (&lanes)[3]) {
  return describe({static_cast<std::uint8_t>(source), {lanes[0], lanes[1], lanes[2]}}, 3);
}

// D2A uses x and y of its first two arguments and z of the third. Other operations that are not
// channel-wise need all components, whatever is wanted of the result.
unsigned componentsUsed(const DependHalf& half, unsigned index, unsigned wanted) {
  if (half.op == DEPEND_D2A) return index < 2 ? 3 : 4;
  return isChannelWise(half.op) ? wanted : 7;
}

// In such a record one half takes the other's result, or DP4 takes arguments from the alpha half,
// so neither half can be changed or moved on its own.
bool halvesAreTied(const DependRecord& record) {
  return record.half[0].op == DEPEND_OTHER_HALF || record.half[1].op == DEPEND_OTHER_HALF ||
         record.half[0].op == DEPEND_DP4;
}

// Needs canonical form, because the comparisons are exact. Scale, clamp and the modifiers of the
// first operand are not looked at.
bool isMove(const DependHalf& half) {
  return half.op == DEPEND_MAD && half.operand[1] == OPERAND_ONE && half.operand[2] == OPERAND_ZERO;
}

// Makes the half 0 * 0 + 0, which both halves can encode, unlike DEPEND_NONE. Destination, target
// and presubOp stay as they are.
void clearHalf(DependHalf& half) {
  half.op = DEPEND_MAD;
  half.scale = 1;
  half.writeMask = half.outputMask = 0;
  half.flags &= ~static_cast<std::uint32_t>(DEPEND_CLAMP);
  std::ranges::fill(half.operand, OPERAND_ZERO);
}

// The read masks must be current, or a register that is still needed loses its slot.
void releaseUnreadSlots(DependRecord& record) {
  for (unsigned i = 0; i < 6; ++i)
    if (!slotReads(record, i)) record.sourceReg[i] = dependNoRegister;
}

// Releasing slots needs the new read masks, and the canonical form starts from both.
void refreshDepend(DependRecord& record) {
  tavikPSOptUpdateInputs(&record);
  releaseUnreadSlots(record);
  tavikPSOptCanonDepend(&record);
}

// Derives the reads of an ALU record again after a change. The first loop reduces dead halves and
// the second collects reads; they are separate because a half can depend on the other, which must
// be reduced by then. Input and texture records keep the masks that dependRecordOf set.
void tavikPSOptUpdateInputs(DependRecord* record) {
  if (record->recordKind != DEPEND_ALU) return;
  DependHalf &rgb = record->half[0], &alpha = record->half[1];
  // DP4 claims the alpha half's arguments only if one of the halves uses its result.
  const bool dot4 = rgb.op == DEPEND_DP4 && (isLive(rgb) || (isLive(alpha) && alpha.op == DEPEND_OTHER_HALF));
  for (unsigned h = 0; h < 2; ++h) {
    DependHalf &half = record->half[h], &other = record->half[h ^ 1];
    for (auto* masks : {half.rgbSetReads, half.alphaSetReads}) std::fill_n(masks, 3, 0);
    for (auto* masks : {half.presubRgbReads, half.presubAlphaReads}) std::fill_n(masks, 2, 0);
    half.flags &= ~static_cast<std::uint32_t>(DEPEND_READS_OTHER_SET | DEPEND_RESULT_OF_OTHER | DEPEND_BOTH_SETS |
                                              DEPEND_OTHER_PRESUB | DEPEND_DOT4);
    if (isLive(half)) continue;
    // The other half takes a result before its scale, so these settings of a dead half affect
    // nothing.
    half.scale = 1;
    half.flags &= ~static_cast<std::uint32_t>(DEPEND_CLAMP);
    // The operation and operands are still needed here, although the half itself writes nothing.
    if (isLive(other) && other.op == DEPEND_OTHER_HALF) continue;
    if (h == ALPHA_HALF && dot4) {  // only its first two arguments are used
      half.op = DEPEND_MAD;
      half.operand[2] = OPERAND_ZERO;
      continue;
    }
    clearHalf(half);
  }

  ReadMasks masks(*record);
  for (unsigned h = 0; h < 2; ++h) {
    DependHalf& half = record->half[h];
    updateArgumentFlags(half);
    if (!isLive(half)) continue;
    masks.addResult(h, half, resultChannels(half));
    if (half.op != DEPEND_OTHER_HALF) continue;
    half.flags |= DEPEND_RESULT_OF_OTHER;
    // Charges the other half's reads to this half, with all three components wanted.
    masks.addResult(h ^ 1, half, 7);
  }
  if (dot4) rgb.flags |= DEPEND_READS_OTHER_SET | DEPEND_BOTH_SETS | DEPEND_DOT4;
  // Waits for both halves, since either can read the presub result of either set.
  for (unsigned h = 0; h < 2; ++h)
    if (!masks.presubUsed[h]) record->half[h].presubOp = 0;
}

// Expects current read masks and argument flags, as after tavikPSOptUpdateInputs.
void tavikPSOptCanonDepend(DependRecord* record) {
  if (record->recordKind != DEPEND_ALU) return;
  if (shareEqualSources(*record)) {
    // Operands have moved to lower slots, so their former slots may have no reader left.
    tavikPSOptUpdateInputs(record);
    releaseUnreadSlots(*record);
  }
  bool changed = false;
  for (unsigned h = 0; h < 2; ++h) {
    DependHalf &half = record->half[h], &other = record->half[h ^ 1];
    half.flags &= ~0xFF00u;
    // DP4 reads the alpha half's arguments, so they must not be rearranged.
    if (!isLive(half) || (h == ALPHA_HALF && record->half[0].op == DEPEND_DP4)) continue;
    const DependHalf before = half;
    arrange(half, isLive(other) && other.op == DEPEND_OTHER_HALF);
    changed |= half.op != before.op || half.scale != before.scale || !std::ranges::equal(half.operand, before.operand);
  }
  // classifyCopy needs argument flags that match the rearranged operands.
  if (changed) tavikPSOptUpdateInputs(record);
  for (DependHalf& half : record->half)
    if (isLive(half)) classifyCopy(half);
}

// Exchanges two slots of one set, 0 for RGB and 1 for alpha, and renumbers the operands that read
// only this set. Returns 0 without a change if an operand or DP4 spans both sets, or if a presub
// reads one of the slots, since its slots are fixed. The read masks are stale after a swap, so the
// caller has to update them.
int tavikPSOptSwapSources(DependRecord* record, unsigned set, unsigned i, unsigned j) {
  if ((record->half[0].flags | record->half[1].flags) & DEPEND_BOTH_SETS) return 0;
  for (const unsigned slot : {i, j})
    if (presubSlotReads(*record, 3 * set + slot)) return 0;
  std::swap(record->sourceReg[3 * set + i], record->sourceReg[3 * set + j]);
  const std::uint32_t exactly = set ? OPERAND_ALPHA_SET : OPERAND_RGB_SET;
  for (DependHalf& half : record->half)
    for (std::uint32_t& o : half.operand) {
      if (!isRegisterOperand(o) || (o & OPERAND_SETS) != exactly) continue;
      if (operandSource(o) == i)
        o = (o & ~OPERAND_SOURCE) | j;
      else if (operandSource(o) == j)
        o = (o & ~OPERAND_SOURCE) | i;
    }
  return 1;
}

int tavikPSOptSortInputs(DependRecord* record, unsigned set) {
  int swapped = 0;
  // Three exchanges sort three registers: {7, 5, 3} becomes {7, 3, 5}, then {3, 7, 5}, then {3, 5,
  // 7}. A refused swap leaves its pair alone, so the result can stay unsorted.
  constexpr unsigned exchanges[][2] = {{1, 2}, {0, 1}, {1, 2}};
  const std::uint16_t* reg = record->sourceReg + 3 * set;
  for (const auto& [i, j] : exchanges)
    if (reg[j] < reg[i]) swapped |= tavikPSOptSwapSources(record, set, i, j);
  if (swapped) tavikPSOptUpdateInputs(record);
  return swapped;
}

DependRecord dependRecordOf(const NeutralInstruction& instruction) {
  DependRecord record = {};
  // 0 is a valid register number, so empty slots need a value of their own.
  std::ranges::fill(record.sourceReg, dependNoRegister);
  for (DependHalf& half : record.half) half.scale = 1;
  DependHalf &first = record.half[0], &second = record.half[1];
  if (instruction.kind == NEUTRAL_INPUT) {
    const NeutralInput& input = instruction.input;
    record.recordKind = DEPEND_INPUT;
    if (input.routeColorMode) {
      first.dest = input.routeColorDest;
      first.writeMask = first.rgbSetReads[0] = 15;
      first.writeMode = input.routeColorMode > 1 ? input.routeColorMode : 0;
      first.scale = scaleOf(input.routeColorAdjust);
      // The offset keeps colours apart from texture sets, which get 0xA000. writeInput removes it.
      record.sourceReg[0] = 0xC000 + input.routeColor;
    }
    if (input.routeTexEnable) {
      second.dest = input.routeTexDest;
      second.writeMask = second.alphaSetReads[0] = 15;
      second.scale = scaleOf(input.routeTexAdjust);
      record.sourceReg[3] = 0xA000 + input.routeTexSet;
    }
  } else if (instruction.kind == NEUTRAL_TEXTURE) {
    const NeutralTexture& tex = instruction.tex;
    record.recordKind = DEPEND_TEXTURE;
    first.op = static_cast<std::uint16_t>(tex.texOp | tex.texUnit << 8);
    // An unused operation gives a record without source, destination or reads.
    if (tex.texOp == NEUTRAL_TEX_NONE || tex.texOp > NEUTRAL_TEX_BIASED) return record;
    record.sourceReg[0] = tex.texCoord;
    first.rgbSetReads[0] = 15;
    if (tex.texOp == NEUTRAL_TEX_KILL) {
      // A kill writes no register, so its write mask stays 0 and this flag is set instead.
      first.flags |= DEPEND_KEEP;
      first.writeMode = 1;
    } else {
      first.dest = tex.texDst;
      first.writeMask = 15;
      first.rgbSetReads[0] = ~tex.texNoWrite & 15;
    }
  } else {
    readAlu(record, instruction.alu);
    tavikPSOptUpdateInputs(&record);
  }
  return record;
}

// Only ALU records can fail, when an operation, a scale or an operand has no code.
bool instructionOf(const DependRecord& record, NeutralInstruction& instruction) {
  instruction = {};
  if (record.recordKind == DEPEND_ALU) return writeAlu(record, instruction.alu);
  if (record.recordKind == DEPEND_INPUT)
    instruction.input = writeInput(record);
  else
    instruction.tex = writeTexture(record);
  return true;
}

// The first element of the program is the header, so instruction i is at i + 1. The graph must
// have room for header.count records.
void tavikPSOptInitDependNeutral(DependGraph* graph, const NeutralInstruction* program) {
  graph->count = program->header.count;
  graph->routeFlag = program->header.routeFlag;
  graph->routeMode = program->header.routeMode;
  for (std::uint32_t i = 0; i < graph->count; ++i) {
    graph->records[i] = dependRecordOf(program[i + 1]);
    tavikPSOptCanonDepend(&graph->records[i]);
  }
}

std::uint32_t tavikPSOptUpdateProgramNeutral(const DependGraph* graph, NeutralInstruction* program,
                                             std::uint32_t* outFlags) {
  // Has to be saved because the next statement clears the header, and the graph does not know it.
  const std::uint32_t capacity = program->header.capacity;
  *program = {};
  program->header.capacity = capacity;
  program->header.count = graph->count;
  program->header.routeFlag = graph->routeFlag;
  program->header.routeMode = graph->routeMode;
  *outFlags = 0;
  bool beginsPhase = true;
  for (std::uint32_t i = 0; i < graph->count; ++i) {
    NeutralInstruction& slot = program[i + 1];
    // A failure leaves the program partly written.
    if (!instructionOf(graph->records[i], slot)) return PSOPT_BAD_PROGRAM;
    // The first texture instruction after the start or after an ALU pair begins a phase: texture,
    // texture, ALU, texture gives 1, 0, 1.
    if (slot.kind == NEUTRAL_TEXTURE) slot.tex.beginsPhase = std::exchange(beginsPhase, false);
    // One pair with depth output is enough to set outFlags.
    if (slot.kind != NEUTRAL_ALU) continue;
    *outFlags |= slot.alu.depthOut;
    beginsPhase = true;
  }
  return 0;
}
