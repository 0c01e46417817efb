#include <algorithm>
#include <optional>

#include "client/shaders/fragment/compile/operation.h"
#include "client/shaders/fragment/compile/pair_text.h"

namespace {

constexpr std::uint8_t selectHalf = 6;  // continues ILSelect: the constant 0.5

// ---- Expansions ----------------------------------------------------------------------------------------------------

constexpr PairSequence abs = pairs("D = mad 0 0 |a|");
constexpr PairSequence add = pairs("D = mad a 1 b");
constexpr PairSequence sub = pairs("D = mad a 1 -b");
constexpr PairSequence mul = pairs("D = mad a b 0");
constexpr PairSequence mad = pairs("D = mad a b c");
constexpr PairSequence mov = pairs("D = mad 0 0 a");
constexpr PairSequence max = pairs("D = max a b");
constexpr PairSequence min = pairs("D = min a b");
constexpr PairSequence frc = pairs("D = frc a");
constexpr PairSequence dp2add = pairs("D = d2a a b c");
constexpr PairSequence dp3 = pairs("D = dp3 a b");
constexpr PairSequence dp4 = pairs("D = dp4 a b");
constexpr PairSequence exp2 = pairs("D = ex2 a.w");
constexpr PairSequence log2 = pairs("D = ln2 a.w");
constexpr PairSequence rcp = pairs("D = rcp a.w");
constexpr PairSequence rsq = pairs("D = rsq a.w");

// The presubtract unit cannot apply modifiers to its operands; the second form is for operands that have any.
constexpr PairSequence lrp = pairs("D = mad a {b-c} c");
constexpr PairSequence lrpModified = pairs("t1 = mad b 1 -c; D = mad a t1 c");

constexpr PairSequence clamp = pairs("t1 = max a b; D = min t1 c");
constexpr PairSequence ceil = pairs("t1 = frc -a; D = mad t1 1 a");
constexpr PairSequence floor = pairs("t1 = frc a; D = mad a 1 -t1");
constexpr PairSequence round = pairs("t1 = mad a 1 h; t1 = frc t1; D = mad {1-2t1} h a");
constexpr PairSequence trunc = pairs("t1 = frc |a|; t1 = mad |a| 1 -t1; D = cmp t1 -t1 a");
constexpr PairSequence sgn = pairs("t1 = cmp 1 0 a; t2 = cmp -1 0 -a; D = mad t1 1 t2");
// sqrt(a) = a * rsq(a), which is 0 for 0; 1 / rsq(a) would not be.
constexpr PairSequence sqrt = pairs("t1.w = rsq a.w; D = mad a.w t1.w 0");
constexpr PairSequence expe = pairs("t1.w = mad a.w Kexp.y 0; D = ex2 t1.w");
constexpr PairSequence ln = pairs("t1.w = ln2 a.w; D = mad t1.w Kexp.z 0");
constexpr PairSequence pow = pairs("t1.w = ln2 a.w; t1.w = mad t1.w b 0; D = ex2 t1.w");

constexpr PairSequence crs = pairs("t1.xyz = mad a.zxy b.yzx 0; D.xyz = mad a.yzx b.zxy -t1");
constexpr PairSequence dist = pairs("t1 = mad a 1 -b; t1 = dp4 t1 t1; t1.w = rsq t1.w; D = mad t1.x t1.w 0");
constexpr PairSequence len = pairs("t1 = dp4 a a; t1.w = rsq t1.w; D = mad t1.x t1.w 0");
constexpr PairSequence nrm3 = pairs("t1 = dp3 a a; t1 = rsq t1.w; D = mad a t1 0");
constexpr PairSequence nrm4 = pairs("t1 = dp4 a a; t1 = rsq t1.w; D = mad a t1 0");
constexpr PairSequence dst =
    pairs("t1.x = mad 0 0 1 / t1.w = mad 0 0 b; t1.yz = mad 0 0 a; t1.y = mad t1 b 0; D = mad 0 0 t1");
constexpr PairSequence faceforward = pairs("t1 = dp4 a b; D = cmp -c c t1");
constexpr PairSequence reflect = pairs("t1 = dp4 a b *2; D = mad -t1.w b a");

#define RECIPROCALS "t1.w = rcp b.w; t1.x = rcp b.x; t1.y = rcp b.y; t1.z = rcp b.z;"
constexpr PairSequence div = pairs(RECIPROCALS "D = mad a t1 0");
constexpr PairSequence mod = pairs(RECIPROCALS
                                   "t1 = mad a t1 0; t2 = frc |t1|; t2 = mad |t1| 1 -t2; t1 = cmp t2 -t2 t1;"
                                   "D = mad t1 -b a");
#undef RECIPROCALS

// Half-angle series, valid for [-pi, pi]: t1.x becomes sin(a/2), t1.y cos(a/2).
#define HALF_ANGLE                                                                                        \
  "t1.z = mad a.w a.w 0 / t1.w = mad a.w -h 0; t1.xy = mad t1.z Kcos Kcos.wzy; t1.xy = mad t1.z t1 Ksin;" \
  "t1.xy = mad t1.z t1 1; t1.x = mad a.w t1 t1.w;"
constexpr PairSequence reduce = pairs("t1 = mad a Ksin.w h; t1 = frc t1 *2; D = mad t1 Ksin.z -Ksin.z");
constexpr PairSequence sin = pairs(HALF_ANGLE "t1.y = mad t1.x t1 0 *2; D = mad 0 0 t1.y");
constexpr PairSequence cos = pairs(HALF_ANGLE "t1.x = mad t1.x t1 0 *2; D = mad 0 0 {1-t1}.x");
constexpr PairSequence sincos = pairs(HALF_ANGLE "t1.xy = mad t1.x t1 0 *2; t1.x = mad -t1 1 1; D.xy = mad 0 0 t1");
constexpr PairSequence tan = pairs(HALF_ANGLE "t1.xy = mad t1.x t1 0 *2; t1.x = rcp {1-t1}.x; D = mad t1.x t1.y 0");
#undef HALF_ANGLE

// pi/2 - sqrt(1 - |a|) times a polynomial of |a|
#define ARC_SINE                                                                                             \
  "t1 = mad 0 0 |a.w|; t1.yz = mad t1 t1 0 / t1.w = rsq {1-t1}.x; t1.z = mad t1.x t1.y 0 / t1.w = rcp t1.w;" \
  "t1.x = dp4 t1 Kasn / dp4 1 Kasn; t1 = mad -t1.w t1.x Kasn.w;"
constexpr PairSequence asin = pairs(ARC_SINE "D = cmp t1 -t1 a.w");
constexpr PairSequence acos = pairs(ARC_SINE "t1 = cmp t1 -t1 a.w; D = mad -t1 1 Kasn.w");
#undef ARC_SINE
constexpr PairSequence atan = pairs(
    "t1 = mad a.w a.w 0; t1.y = mad t1 t1 0 / t1.w = mad t1 Katn.x 1; t1.z = mad t1.z a.w 0 / t1.w = mad t1.y Katn.y "
    "t1;"
    "t1.x = mad t1.z Katn.z a.w / t1.w = rcp t1.w; D = mad t1.x t1.w 0");

constexpr PairSequence lit = pairs(
    "t1.xy = max a 0 / t1.w = max a -Klit; t1.z = min t1.w Klit.w / t1.w = ln2 t1.y;"
    "t1.y = mad 0 0 t1.x / t1.w = mad t1.z t1 0; t1.x = mad t1 1 h / t1.w = ex2 t1.w; t1.z = cnd t1.w 0 t1.x;"
    "t1.z = cmp 0 t1 -a.y; t1.x = mad 0 0 1 / t1.w = mad 0 0 1; D = mad 0 0 t1");

constexpr PairSequence mmul =
    pairs("t1.x = dp4 a b; t1.y = dp4 a b1; t1.z = dp4 a b2; t1.w = dp4 a b3; D = mad 0 0 t1");
constexpr PairSequence det = pairs(
    "t1.xyz = mad a2 a3.w 0; t1.xyz = mad -a2.w a3 t1; t2.xyz = mad t1 a1.zxy 0; t1.xyz = mad -t1 a1.yzx t2.yzx;"
    "t2.xyz = mad a2 a3.yzx 0; t2.xyz = mad -a2.yzx a3 t2; t1.xyz = mad t2 a1.w t1; t1.xyz = mad a t1.yzx 0;"
    "t2.xyz = mad a1 t2.yzx 0 / t1.w = mad t1.x 1 t1.y; t2.xyz = mad -t2 a.w 0 / t1.w = mad t1 1 t1.z;"
    "t1.x = mad t2.x 1 t2.y / t1.w = mad t1 1 t2.z; D = mad t1.w 1 t1.x");
constexpr PairSequence transpose = pairs(
    "t1.xy = cmp a.x a1.x Kone; t2.xy = cmp a.y a1.y Kone; t3.xy = cmp a.z a1.z Kone; t4.xy = cmp a.w a1.w Kone;"
    "t1.z = mad 0 0 a2.x / t1.w = mad 0 0 a3.x; t2.z = mad 0 0 a2.y / t2.w = mad 0 0 a3.y;"
    "t3.z = mad 0 0 a2.z / t3.w = mad 0 0 a3.z; t4.z = mad 0 0 a2.w / t4.w = mad 0 0 a3.w;"
    "D = mad 0 0 t1; D1 = mad 0 0 t2; D2 = mad 0 0 t3; D3 = mad 0 0 t4");

// Writes b, with clamp, scale and forced channels, where a is not 0.
constexpr PairSequence cmov = pairs(
    "t1 = mad a 1 0; t2 = cmp 1 0 t1; t1 = cmp 1 0 -t1; t1 = mad t1 t2 0; t2 = mad b 1 0 !;"
    "t2.zeroed = mad 0 0 0; t2.oned = mad 0 0 1; D.touched = cnd D t2 t1 ~");

// Indexed by ILRelation: not equal, equal, greater or equal, greater, less or equal, less.
constexpr PairSequence set[6] = {
    pairs("t1 = mad a 1 -b; t2 = cmp 0 1 t1; t1 = cmp 0 1 -t1; D = cnd 1 0 {t1+t2}"),
    pairs("t1 = mad a 1 -b; t2 = cmp 1 0 t1; t1 = cmp 1 0 -t1; D = mad t2 t1 0"),
    pairs("t1 = mad a 1 -b; D = cmp 1 0 t1"),
    pairs("t1 = mad a 1 -b; D = cmp 0 1 -t1"),
    pairs("t1 = mad a 1 -b; D = cmp 1 0 -t1"),
    pairs("t1 = mad a 1 -b; D = cmp 0 1 t1"),
};

// The chip can only compare with 0 (greater or equal) and with 0.5 (greater), so other reference values are shifted to
// one of these. Values within rounding of the reference can go either way: shadow maps have come to rely on it.
constexpr PairSequence selectEqual =
    pairs("t1 = mad a 1 -k; t2 = cmp 1 0 t1; t1 = cmp 1 0 -t1; t1 = mad t1 t2 0; D = cnd b c t1");
constexpr PairSequence selectNotEqual =
    pairs("t1 = mad a 1 -k; t2 = cmp 1 0 t1; t1 = cmp 1 0 -t1; t1 = mad t1 t2 0; D = cnd c b t1");

// Indexed by the reference value in the token: 0, 0.5, 1, -0.5, -1.
struct SelectTexts {
  PairSequence byReference[5];
};
constexpr SelectTexts selectAtLeast = {{pairs("D = cmp b c a"), pairs("t1 = mad a 1 -h; D = cmp b c t1"),
                                        pairs("t1 = mad a 1 -1; D = cmp b c t1"), pairs("D = cnd c b -a"),
                                        pairs("t1 = mad a 1 1; D = cmp b c t1")}};
constexpr SelectTexts selectLess = {{pairs("D = cmp c b a"), pairs("t1 = mad a 1 -h; D = cmp c b t1"),
                                     pairs("t1 = mad a 1 -1; D = cmp c b t1"), pairs("D = cnd b c -a"),
                                     pairs("t1 = mad a 1 1; D = cmp c b t1")}};
constexpr SelectTexts selectGreater = {
    {pairs("t1 = mad a 1 h; D = cnd b c t1"), pairs("D = cnd b c a"), pairs("t1 = mad a 1 -h; D = cnd b c t1"),
     pairs("t1 = mad a 1 1; D = cnd b c t1"), pairs("t1 = mad -a 1 -1; D = cmp c b t1")}};
constexpr SelectTexts selectAtMost = {
    {pairs("t1 = mad a 1 h; D = cnd c b t1"), pairs("D = cnd c b a"), pairs("t1 = mad a 1 -h; D = cnd c b t1"),
     pairs("t1 = mad a 1 1; D = cnd c b t1"), pairs("t1 = mad -a 1 -1; D = cmp b c t1")}};

struct Reference {
  std::uint8_t select;
  bool negative;
};
constexpr Reference references[5] = {
    {IL_0, false}, {selectHalf, false}, {IL_1, false}, {selectHalf, true}, {IL_1, true}};

const PairSequence* sequenceOf(const FSOperation& op) {
  const std::uint32_t relation = op.token >> 16 & 7, reference = op.token >> 22 & 7;
  switch (op.opcode) {
#define TEXT(opcode, sequence) \
  case opcode:                 \
    return &sequence;
    TEXT(IL_ABS, abs)
    TEXT(IL_ACOS, acos)
    TEXT(IL_ADD, add)
    TEXT(IL_ASIN, asin)
    TEXT(IL_ATAN, atan)
    TEXT(IL_CLAMP, clamp)
    TEXT(IL_CEIL, ceil)
    TEXT(IL_CMOV, cmov)
    TEXT(IL_COLORCLAMP, mov)  // the colour buffer clamps
    TEXT(IL_COS, cos)
    TEXT(IL_CRS, crs)
    TEXT(IL_DET, det)
    TEXT(IL_DIST, dist)
    TEXT(IL_DIV, div)
    TEXT(IL_DP2ADD, dp2add)
    TEXT(IL_DP3, dp3)
    TEXT(IL_DP4, dp4)
    TEXT(IL_DST, dst)
    TEXT(IL_EXPE, expe)
    TEXT(IL_EXP2, exp2)
    TEXT(IL_FACEFORWARD, faceforward)
    TEXT(IL_FLR, floor)
    TEXT(IL_FRC, frc)
    TEXT(IL_LEN, len)
    TEXT(IL_LIT, lit)
    TEXT(IL_LN, ln)
    TEXT(IL_LOG2, log2)
    TEXT(IL_MAD, mad)
    TEXT(IL_MAX, max)
    TEXT(IL_MIN, min)
    TEXT(IL_MMUL, mmul)
    TEXT(IL_MOD, mod)
    TEXT(IL_MOV, mov)
    TEXT(IL_MUL, mul)
    TEXT(IL_REDUCE, reduce)
    TEXT(IL_POW, pow)
    TEXT(IL_OP80, mov)
    TEXT(IL_RCP, rcp)
    TEXT(IL_REFLECT, reflect)
    TEXT(IL_ROUND, round)
    TEXT(IL_RSQ, rsq)
    TEXT(IL_SGN, sgn)
    TEXT(IL_SIN, sin)
    TEXT(IL_SINCOS, sincos)
    TEXT(IL_SQRT, sqrt)
    TEXT(IL_SUB, sub)
    TEXT(IL_TAN, tan)
    TEXT(IL_TRANSPOSE, transpose)
    TEXT(IL_TRUNC, trunc)
#undef TEXT
    case IL_NRM:
      return ilControlOf(op.token) & ilLengthOfAll ? &nrm4 : &nrm3;
    case IL_LRP:
      return op.source[1].isPlain() && op.source[2].isPlain() ? &lrp : &lrpModified;
    case IL_SET:
      return relation < std::size(set) ? &set[relation] : nullptr;
    case IL_SELECT: {
      if (reference >= std::size(references)) return nullptr;
      constexpr const SelectTexts* ordered[] = {&selectAtLeast, &selectGreater, &selectAtMost, &selectLess};
      if (relation == IL_NE) return &selectNotEqual;
      if (relation == IL_EQ) return &selectEqual;
      return relation <= IL_LT ? &ordered[relation - IL_GE]->byReference[reference] : nullptr;
    }
    default:
      return nullptr;
  }
}

// ---- Known clamps --------------------------------------------------------------------------------------------------

// Value of a component that is constant in the program.
std::optional<float> knownComponent(const FSScanState& scan, const FSOperand& operand, unsigned lane) {
  const std::uint8_t select = operand.select[lane];
  std::optional<float> value;
  if (operand.presub >= 0) return value;
  if (select >= IL_0) {
    value = select == IL_0 ? 0.0f : 1.0f;
  } else if (isNeutralConstant(operand.reg)) {
    if (const unsigned slot = operand.reg & ~neutralConstant; scan.defined[slot]) value = scan.literal[slot][select];
  }
  if (value && operand.absolute && *value < 0) value = -*value;
  if (value && operand.negate[lane]) value = -*value;
  return value;
}

bool isKnown(const FSScanState& scan, const FSOperand& operand, float value) {
  for (unsigned lane = 0; lane < 4; ++lane)
    if (knownComponent(scan, operand, lane) != value) return false;
  return true;
}

// ---- Writing pairs -------------------------------------------------------------------------------------------------

class PairWriter {
 public:
  PairWriter(const FSTranslateState& work, const FSOperation& op, const Pair& text, NeutralAlu& out)
      : work_(work), op_(op), text_(text), out_(out) {
    std::ranges::fill(out.rgbSrc, neutralUnusedSource);
    std::ranges::fill(out.alphaSrc, neutralUnusedSource);
  }

  bool write() {
    const std::uint8_t mask = writtenChannels();
    out_.kind = NEUTRAL_ALU;
    out_.rgbDst = destination(text_.rgb);
    out_.alphaDst = destination(text_.alpha);
    out_.rgbWriteMask = mask & 7;
    out_.alphaWrite = mask >> 3;

    // A half that writes nothing may still compute for the other one.
    const bool rgbUsed = out_.rgbWriteMask || text_.alpha.operation == NEUTRAL_ALPHA_DP;
    const bool alphaUsed = out_.alphaWrite || text_.rgb.operation == NEUTRAL_RGB_REP;
    const bool alphaArguments = alphaUsed || text_.rgb.operation == NEUTRAL_RGB_DP4;
    claimPresub();
    std::ranges::fill(out_.rgbArg, NEUTRAL_RGB_ZERO);
    std::ranges::fill(out_.alphaArg, NEUTRAL_ALPHA_ZERO);
    if (rgbUsed) {
      out_.rgbOp = text_.rgb.operation;
      if (out_.rgbOp != NEUTRAL_RGB_REP)
        for (unsigned i = 0; i < 3; ++i) rgbArgument(i);
    }
    if (alphaUsed) out_.alphaOp = text_.alpha.operation;
    if (alphaArguments)
      for (unsigned i = 0; i < 3; ++i) alphaArgument(i);

    out_.rgbScale = text_.rgb.scale;
    out_.alphaScale = text_.alpha.scale;
    const bool finishes = text_.finish == PairFinish::This ||
                          (text_.finish == PairFinish::Results && text_.rgb.destination == PairBase::Result);
    if (finishes) {
      out_.rgbScale = out_.alphaScale = op_.scale;
      out_.rgbClamp = out_.alphaClamp = op_.clamp;
    }
    return good_;
  }

 private:
  std::uint8_t writtenChannels() const {
    std::uint8_t mask = 0;
    for (unsigned i = 0; i < 4; ++i) {
      const std::uint8_t mode = op_.writeMode[i];
      const bool written = text_.maskKind == PairMask::Zeroed          ? mode == IL_WRITE_ZERO
                           : text_.maskKind == PairMask::Oned          ? mode == IL_WRITE_ONE
                           : text_.maskKind == PairMask::Touched       ? mode != IL_KEEP
                           : text_.rgb.destination == PairBase::Result ? mode == IL_WRITE
                                                                       : true;
      mask |= static_cast<std::uint8_t>(written << i);
    }
    return mask & text_.mask;
  }

  std::uint16_t destination(const PairHalf& half) const {
    return half.destination == PairBase::Scratch ? work_.scratch[half.index]
                                                 : static_cast<std::uint16_t>(op_.destination + half.index);
  }

  // Register and swizzle for an argument of the expansion.
  FSOperand operand(const PairArgument& a) const {
    FSOperand base;
    switch (a.base) {
      case PairBase::A:
      case PairBase::B:
      case PairBase::C:
        base = op_.source[static_cast<unsigned>(a.base) - static_cast<unsigned>(PairBase::A)];
        if (a.index) base.reg = op_.rows[a.index - 1];
        break;
      case PairBase::Scratch:
        base.reg = work_.scratch[a.index];
        break;
      case PairBase::Result:
        base.reg = op_.destination;
        break;
      case PairBase::Derived:
        base.reg = work_.derived[a.index];
        break;
      case PairBase::Reference: {
        const Reference reference = references[op_.token >> 22 & 7];
        base = fsReplicated(0, reference.select);
        std::ranges::fill(base.negate, reference.negative && reference.select != IL_0);
        break;
      }
      case PairBase::One:
        base = fsReplicated(0, IL_1);
        break;
      case PairBase::Half:
        base = fsReplicated(0, selectHalf);
        break;
      case PairBase::Presub:
        base.presub = static_cast<std::int8_t>(text_.presub);
        break;
      default:
        base = fsReplicated(0, IL_0);
        break;
    }
    FSOperand result = base;
    for (unsigned i = 0; i < 4; ++i) {
      result.select[i] = base.select[a.lanes[i]];
      result.negate[i] = (!a.absolute && base.negate[a.lanes[i]]) != a.negate;
    }
    result.absolute |= a.absolute;
    return result;
  }

  // Source slot of a register, the same in both halves. Allocates one if necessary.
  unsigned slot(std::uint16_t reg) {
    for (unsigned i = 0; i < 3; ++i)
      if (taken_ >> i & 1 && out_.rgbSrc[i] == reg) return i;
    for (unsigned i = 0; i < 3; ++i)
      if (!(taken_ >> i & 1)) return take(i, reg);
    good_ = false;
    return 0;
  }
  unsigned take(unsigned i, std::uint16_t reg) {
    taken_ |= 1u << i;
    out_.rgbSrc[i] = out_.alphaSrc[i] = reg;
    return i;
  }

  // The presubtract unit reads source slots 0 and 1, so its operands are assigned first.
  void claimPresub() {
    const auto claim = [&](std::uint8_t operation, std::uint16_t a, std::uint16_t b) {
      out_.rgbPresub = out_.alphaPresub = operation;
      take(0, a);
      if (presubReadsB(operation)) take(1, b);
    };
    if (text_.presubOperands[0].base != PairBase::Nothing)
      claim(text_.presub, operand(text_.presubOperands[0]).reg, operand(text_.presubOperands[1]).reg);
    for (const PairHalf* half : {&text_.rgb, &text_.alpha})
      for (const PairArgument& a : half->arguments)
        if (a.base >= PairBase::A && a.base <= PairBase::C)
          if (const FSOperand o = operand(a); o.presub >= 0)
            claim(static_cast<std::uint8_t>(o.presub), o.reg, o.presubB);
  }

  static std::uint8_t modifier(const FSOperand& o, unsigned lane) {
    return static_cast<std::uint8_t>((o.absolute ? NEUTRAL_ABSOLUTE : 0) | (o.negate[lane] ? NEUTRAL_NEGATE : 0));
  }
  void rgbArgument(unsigned i) {
    if (text_.rgb.arguments[i].base == PairBase::Nothing) return;
    const FSOperand o = operand(text_.rgb.arguments[i]);
    std::uint8_t code;
    if (o.select[0] >= IL_0)
      code = __TavikFSRGBSelectCode(o.select, 0);
    else if (o.presub >= 0)
      code = o.select[0] == o.select[1] ? static_cast<std::uint8_t>(NEUTRAL_RGB_PRESUB_XYZ + 1 + o.select[0])
                                        : static_cast<std::uint8_t>(NEUTRAL_RGB_PRESUB_XYZ);
    else
      code = __TavikFSRGBSelectCode(o.select, slot(o.reg));
    good_ &= code != 0xFF;
    out_.rgbArg[i] = code;
    out_.rgbMod[i] = modifier(o, 0);
  }
  void alphaArgument(unsigned i) {
    if (text_.alpha.arguments[i].base == PairBase::Nothing) return;
    const FSOperand o = operand(text_.alpha.arguments[i]);
    const std::uint8_t select = o.select[3];
    if (select >= IL_0)
      out_.alphaArg[i] = __TavikFSAlphaSelectCode(select, 0);
    else if (o.presub >= 0)
      out_.alphaArg[i] = static_cast<std::uint8_t>(NEUTRAL_ALPHA_PRESUB_X + select);
    else
      out_.alphaArg[i] = __TavikFSAlphaSelectCode(select, slot(o.reg));
    out_.alphaMod[i] = modifier(o, 3);
  }

  const FSTranslateState& work_;
  const FSOperation& op_;
  const Pair& text_;
  NeutralAlu& out_;
  std::uint32_t taken_ = 0;
  bool good_ = true;
};

// The expansion of LRP depends on its operands, so the longer one is assumed.
const PairSequence* longestSequenceOf(std::uint32_t opcode, std::uint32_t token) {
  return opcode == IL_LRP ? &lrpModified : sequenceOf({.opcode = opcode, .token = token});
}

}  // namespace

std::uint8_t __TavikFSRGBSelectCode(const std::uint8_t (&select)[4], unsigned slot) {
  const auto is = [&](unsigned r, unsigned g, unsigned b) {
    return select[0] == r && select[1] == g && select[2] == b;
  };
  const auto code = [&](unsigned value) { return static_cast<std::uint8_t>(value); };
  if (is(0, 1, 2)) return code(4 * slot);
  if (is(1, 2, 0)) return code(NEUTRAL_RGB_YZX + slot);
  if (is(2, 0, 1)) return code(NEUTRAL_RGB_ZXY + slot);
  if (is(3, 2, 1)) return code(NEUTRAL_RGB_WZY + slot);
  if (select[0] != select[1] || select[0] != select[2]) return 0xFF;
  switch (select[0]) {
    case IL_W:
      return code(NEUTRAL_RGB_WWW + slot);
    case IL_0:
      return NEUTRAL_RGB_ZERO;
    case IL_1:
      return NEUTRAL_RGB_ONE;
    case selectHalf:
      return NEUTRAL_RGB_HALF;
    default:
      return code(4 * slot + 1 + select[0]);
  }
}

std::uint8_t __TavikFSAlphaSelectCode(std::uint8_t select, unsigned slot) {
  constexpr std::uint8_t constants[] = {NEUTRAL_ALPHA_ZERO, NEUTRAL_ALPHA_ONE, NEUTRAL_ALPHA_HALF};
  if (select >= IL_0) return constants[select - IL_0];
  return static_cast<std::uint8_t>(select == IL_W ? NEUTRAL_ALPHA_W + slot : 3 * slot + select);
}

std::uint8_t fsWriteMask(const std::uint8_t (&writeMode)[4]) {
  std::uint8_t mask = 0;
  for (unsigned i = 0; i < 4; ++i) mask |= static_cast<std::uint8_t>((writeMode[i] == IL_WRITE) << i);
  return mask;
}

NeutralInstruction* fsNextSlot(FSTranslateState& work) {
  if (work.next >= fsProgramSlots) return nullptr;
  NeutralInstruction* slot = work.program + work.next++;
  *slot = {};
  return slot;
}

unsigned __TavikFSOpExpansionSize(std::uint32_t opcode) {
  const PairSequence* sequence = longestSequenceOf(opcode, 0);  // the expansions for equality are the longest
  return sequence ? sequence->count : fsProgramSlots + 1;
}

FSNeeds fsNeeds(std::uint32_t opcode, std::uint32_t token) {
  const PairSequence* sequence = longestSequenceOf(opcode, token);
  return sequence ? FSNeeds{sequence->scratch, sequence->derived} : FSNeeds{};
}

FSResult __TavikFSEmitOperation(FSTranslateState& work, const FSScanState& scan, const FSOperation& operation) {
  if (work.next + __TavikFSOpExpansionSize(operation.opcode) > fsProgramSlots) return FS_ALU_INSTRUCTIONS;
  const PairSequence* sequence = sequenceOf(operation);
  if (!sequence) return FS_UNSUPPORTED;
  FSOperation op = operation;
  if (op.opcode == IL_CLAMP && !op.scale && isKnown(scan, op.source[1], 0) && isKnown(scan, op.source[2], 1)) {
    sequence = &mov;
    op.clamp = true;
  }

  for (unsigned i = 0; i < sequence->count; ++i) {
    const Pair& text = sequence->pairs[i];
    NeutralAlu pair = {};
    if (!PairWriter(work, op, text, pair).write()) return FS_UNSUPPORTED;
    const bool conditional = text.maskKind == PairMask::Zeroed || text.maskKind == PairMask::Oned;
    if (conditional && !pair.rgbWriteMask && !pair.alphaWrite) continue;
    work.program[work.next++] = {.alu = pair};
  }
  return FS_OK;
}
