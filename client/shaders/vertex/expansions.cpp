#include "client/shaders/vertex/translate_state.h"

// The complete vertex-engine code of each IL instruction, tested against the interpreter by lockstep_test.cpp.
namespace texts {

constexpr Expansion add = expand("add D, a, b");
constexpr Expansion sub = expand("add D, a, -b");
constexpr Expansion mul = expand("mul D, a, b");
constexpr Expansion mad = expand("mad D, a, b, c");
constexpr Expansion mov = expand("mul D, a, 1");
constexpr Expansion dp2add = expand("dp t0, a.__00, b.__00; add D, t0, c.z");
constexpr Expansion dp3 = expand("dp D, a.___0, b.___0");
constexpr Expansion dp4 = expand("dp D, a, b");
constexpr Expansion dst = expand("dst D, a, b");
constexpr Expansion max = expand("max D, a, b");
constexpr Expansion min = expand("min D, a, b");
constexpr Expansion clamp = expand("max t0, a, b; min D, t0, c");
constexpr Expansion lrp = expand("add t0, 1, -a; mul t0, c, t0; mad D, b, a, t0");
constexpr Expansion abs = expand("max D, a, -a");
constexpr Expansion sgn = expand("slt t0, a, 0; slt t1, -a, 0; add D, t1, -t0");

constexpr Expansion frc = expand("frc D, a");
constexpr Expansion flr = expand("frc t0, a; add D, a, -t0");
constexpr Expansion ceil = expand("frc t0, -a; add D, a, t0");
constexpr Expansion round = expand("exp2 t0, -1; add t0, t0.x, a; frc t1, t0; add D, t0, -t1");
constexpr Expansion trunc =
    expand("slt t0, a, 0; slt t1, -a, 0; add t2, t1, -t0; max t1, a, -a; frc t0, t1; add t0, t1, -t0; mul D, t0, t2");
constexpr Expansion mova = expand("flr D, a");
constexpr Expansion movaRound = expand("rnd D, a");
constexpr Expansion div = expand("rcpff t0.x, b.x; rcpff t0.y, b.y; rcpff t0.z, b.z; rcpff t0.w, b.w; mul D, t0, a");
constexpr Expansion mod = expand(
    "rcpff t0.x, b.x; rcpff t0.y, b.y; rcpff t0.z, b.z; rcpff t0.w, b.w; mul t3, t0, a;"
    "slt t0, t3, 0; slt t1, -t3, 0; add t2, t1, -t0; max t1, t3, -t3; frc t0, t1; add t0, t1, -t0; mul t0, t0, t2;"
    "mad D, t0, -b, a");
constexpr Expansion reduce = expand("mad t0, a, K7.w, K7.y; frc t0, t0; mad D, t0, K7.z, K7.x");

constexpr Expansion rcp = expand("rcpdx D, a");
constexpr Expansion rcpZero = expand("rcpff D, a");
constexpr Expansion rsq = expand("rsqdx D, a");
constexpr Expansion rsqZero = expand("rsqff D, a");
constexpr Expansion sqrt = expand("rsqff t0, a.w; rcpff D, t0");
constexpr Expansion exp2 = expand("exp2 D, a");
constexpr Expansion expe = expand("expe D, a.w");
constexpr Expansion expp = expand("exp2dx D, a.w");
constexpr Expansion log2 = expand("log2 D, a");
constexpr Expansion ln = expand("sge t0, -a.w, 0; mad t0, K8.y, t0, K8.x; log2 t1, a; mul D, t0, t1");
constexpr Expansion logp = expand("log2dx D, a.w");
constexpr Expansion pow = expand("pow D, a, b");
constexpr Expansion lit = expand("lit D, a.y, a.x, a.w");

// Half-angle series, accurate over [-pi, pi]. Results: t0.x = sin(a/2), t0.z = sin(a/2) cos(a/2), t1.x = sin(a/2)^2.
#define HALF_ANGLE                                                                                           \
  "mul t0.y, a.w, a.w; mad t0.x, t0.y, K1.x, K1.w; mad t0.z, t0.y, K1.y, K1.z; mad t0.x, t0.x, t0.y, K2.x;"  \
  "mad t0.z, t0.z, t0.y, K2.y; mad t0.x, t0.x, t0.y, K2.w; mad t0.z, t0.z, t0.y, K2.z; mul t0.x, t0.x, a.w;" \
  "mul t1.x, t0.x, t0.x; mul t0.z, t0.z, t0.x;"
constexpr Expansion sin = expand(HALF_ANGLE "add D, t0.z, t0.z");
constexpr Expansion sincos = expand(HALF_ANGLE "add t0.x, t1.x, t1.x; add D.y, t0.z, t0.z; add D.x, -t0.x, K2.z");
constexpr Expansion tan = expand(HALF_ANGLE
                                 "add t0.x, t1.x, t1.x; add t0.z, t0.z, t0.z; add t0.x, -t0.x, K2.z;"
                                 "rcpff t0.x, t0.x; mul D, t0.x, t0.z");
#undef HALF_ANGLE
constexpr Expansion cos = expand(
    "dst t0, a.w, a.w; mad t0.x, t0.y, K1.x, K1.w; mad t0.x, t0.x, t0.y, K2.x; mad t0.x, t0.x, t0.y, K2.w;"
    "mul t0.x, t0.x, a.w; mul t0.x, t0.x, t0.x; add t0.x, t0.x, t0.x; add D, -t0.x, K2.z");
constexpr Expansion hardwareSin = expand("sin D, a");
constexpr Expansion hardwareCos = expand("cos D, a");

// Results: t0.w = arc sine of the absolute value, t1.y = sign.
#define ARC_SINE                                                                                               \
  "max t1.x, a.w, -a.w; rcpff t1.y, a.w; mul t1.y, t1.x, t1.y; dst t0.xyz, t1.x, t1.x; add t0.w, t0.x, -t1.x;" \
  "rsqff t0.w, t0; rcpff t1.w, t0; mul t0.x, t1.x, K4.y; add t0.x, K4.x, t0; mul t0.z, t0.y, t1.x;"            \
  "mul t0.y, K4.z, t0.y; mul t0.z, K4.w, t0.z; add t0.w, t0.w, -t0.w; dp t0.w, t0, t1.w; add t0.w, K4.x, -t0.w;"
constexpr Expansion asin = expand(ARC_SINE "mul D, t0.w, t1.y");
constexpr Expansion acos = expand(ARC_SINE "mul t0, t0.w, t1.y; add D, K5.x, -t0");
#undef ARC_SINE
constexpr Expansion atan = expand(
    "dst t0, a.w, a.w; mul t0.x, t0.y, t0.z; mul t0.w, t0.x, t0.z; mul t0.x, K6.x, t0.x; add t0.x, t0.z, t0.x;"
    "mul t0.y, K6.y, t0.y; mul t0.w, K6.z, t0.w; add t0.y, K6.w, t0.y; add t0.y, t0.y, t0.w; rcpff t0.y, t0.y;"
    "mul D, t0.x, t0.y");

constexpr Expansion crs = expand("mul t0.xyz, a.yzx_, b.zxy_; mad D.xyz, -b.yzx_, a.zxy_, t0");
constexpr Expansion len = expand("dp t0, a, a; rsqff t0, t0; rcpff D, t0");
constexpr Expansion dist = expand("add t0, a, -b; dp t0, t0, t0; rsqff t0, t0; rcpff D, t0");
constexpr Expansion nrm3 = expand("dp t0, a.___0, a.___0; rsqdx t0, t0; mul D, t0, a");
constexpr Expansion nrm4 = expand("dp t0, a, a; rsqdx t0, t0; mul D, t0, a");
constexpr Expansion faceforward =
    expand("dp t0, a, b; slt t0, t0, 0; add t1, 1, -t0; mul t1, t1, -c; mad D, t0, c, t1");
constexpr Expansion reflect = expand("dp t0, a, b; mul t0, t0, K10; mad D, t0, -b, a");
constexpr Expansion reflectLong = expand("dp t0, a, b; mul t0, t0, K10; dp t1, b, b; mul t1, a, t1; mad D, t0, -b, t1");
constexpr Expansion mmul[5] = {
    expand("dp D.x, a, b; dp D.y, a, b1; dp D.z, a, b2; dp D.w, a, b3"),
    expand("dp D.x, a, b; dp D.y, a, b1; dp D.z, a, b2"),
    expand("dp D.x, a.___0, b.___0; dp D.y, a.___0, b1.___0; dp D.z, a.___0, b2.___0; dp D.w, a.___0, b3.___0"),
    expand("dp D.x, a.___0, b.___0; dp D.y, a.___0, b1.___0; dp D.z, a.___0, b2.___0"),
    expand("dp D.x, a.___0, b.___0; dp D.y, a.___0, b1.___0"),
};
// Minors of the last two rows first: t1 = (zw, yw, yz, xw), t2.xy = (xz, xy).
constexpr Expansion det = expand(
    "mul t1, a2.zwyw, a3.wzwy; mul t2, a2.yzxw, a3.zywx; mul t0, a2.xzxy, a3.zxyx; add t1.xy, t1.xz__, -t1.yw__;"
    "add t1.zw, t2.__xz, -t2.__yw; add t2.xy, t0.xz__, -t0.yw__; mul t0, a1.y-zwx, t1.xyzx; mul t1, a1.zxxy, t1.wzyw;"
    "mul t2, a1.-wwyz, t2.xyxy; mul t0, a.xxx-y, t0; mul t1, a.yz-z-w, t1.xzwy; mul t2, a.yzw-w, t2; add t1, t1, t2;"
    "add t1, t1, t0; add t1.xy, t1, t1.zw__; add D, t1.x, t1.y");
constexpr Expansion transpose = expand(
    "add D.xy, a.x000, a1.0x00; add D.zw, a2.00x0, a3.000x; add D1.xy, a.y000, a1.0y00; add D1.zw, a2.00y0, a3.000y;"
    "add D2.xy, a.z000, a1.0z00; add D2.zw, a2.00z0, a3.000z; add D3.xy, a.w000, a1.0w00; add D3.zw, a2.00w0, a3.000w");

// Indexed by relation: not equal, equal, greater or equal, greater, less or equal, less.
constexpr Expansion set[6] = {
    expand("slt t0, a, b; slt t1, -a, -b; add D, t0, t1"),
    expand("sge t0, a, b; sge t1, -a, -b; mul D, t0, t1"),
    expand("sge D, a, b"),
    expand("slt D, -a, -b"),
    expand("sge D, -a, -b"),
    expand("slt D, a, b"),
};
// Selects with minimum and maximum: the other operand may be infinite or NaN, which a factor of 0 would not remove.
#define CHOOSE "; mad t0, t0, K8.z, -K8.w; min t1, b, t0; min t0, c, -t0; max D, t1, t0"
constexpr Expansion select[6] = {
    expand("slt t0, a, r; slt t1, -a, -r; add t0, t0, t1" CHOOSE),
    expand("sge t0, a, r; sge t1, -a, -r; mul t0, t0, t1" CHOOSE),
    expand("sge t0, a, r" CHOOSE),
    expand("slt t0, -a, -r" CHOOSE),
    expand("sge t0, -a, -r" CHOOSE),
    expand("slt t0, a, r" CHOOSE),
};
#undef CHOOSE

}  // namespace texts

int vsExpansion(const ILInstruction& instruction, const VsTranslateHeader& header, const Expansion*& expansion) {
  const std::uint32_t control = instruction.control();
  const std::uint32_t relation = control & 7;
  const bool zeroForZero = (control & 3) == IL_ZERO_ZERO;
  const auto give = [&](const Expansion& found) {
    expansion = &found;
    return VS_OK;
  };
  switch (instruction.opcode()) {
    case IL_ABS:
      return give(texts::abs);
    case IL_ACOS:
      return give(texts::acos);
    case IL_ADD:
      return give(texts::add);
    case IL_ASIN:
      return give(texts::asin);
    case IL_ATAN:
      return give(texts::atan);
    case IL_CLAMP:
      return give(texts::clamp);
    case IL_CEIL:
      return give(texts::ceil);
    case IL_SELECT:
      return relation < 6 ? give(texts::select[relation]) : VS_INVALID;
    case IL_COS:
      return give(header.hardwareCosine ? texts::hardwareCos : texts::cos);
    case IL_CRS:
      return give(texts::crs);
    case IL_DET:
      return give(texts::det);
    case IL_DIST:
      return give(texts::dist);
    case IL_DIV:
      return give(texts::div);
    case IL_DP2ADD:
      return give(texts::dp2add);
    case IL_DP3:
      return give(texts::dp3);
    case IL_DP4:
      return give(texts::dp4);
    case IL_DST:
      return give(texts::dst);
    case IL_EXPE:
      return give(texts::expe);
    case IL_EXP2:
      return give(texts::exp2);
    case IL_EXPP:
      return give(texts::expp);
    case IL_FACEFORWARD:
      return give(texts::faceforward);
    case IL_FLR:
      return give(texts::flr);
    case IL_FRC:
      return give(texts::frc);
    case IL_LEN:
      return give(texts::len);
    case IL_LIT:
      return give(texts::lit);
    case IL_LN:
      return give(texts::ln);
    case IL_LOG2:
      return give(texts::log2);
    case IL_LOGP:
      return give(texts::logp);
    case IL_LRP:
      return give(texts::lrp);
    case IL_MAD:
      return give(texts::mad);
    case IL_MAX:
      return give(texts::max);
    case IL_MIN:
      return give(texts::min);
    case IL_MMUL:
      return control < 5 ? give(texts::mmul[control]) : VS_UNSUPPORTED;
    case IL_MOD:
      return give(texts::mod);
    case IL_MOV:
      return give(texts::mov);
    case IL_MOVA:
      return give(control ? texts::movaRound : texts::mova);
    case IL_MUL:
      return give(texts::mul);
    case IL_NRM:
      return give(control & ilLengthOfAll ? texts::nrm4 : texts::nrm3);
    case IL_REDUCE:
      return give(texts::reduce);
    case IL_POW:
      return give(texts::pow);
    case IL_RCP:
      return give(zeroForZero ? texts::rcpZero : texts::rcp);
    case IL_REFLECT:
      return give(control ? texts::reflectLong : texts::reflect);
    case IL_ROUND:
      return give(texts::round);
    case IL_RSQ:
      return give(zeroForZero ? texts::rsqZero : texts::rsq);
    case IL_SET:
      return relation < 6 ? give(texts::set[relation]) : VS_INVALID;
    case IL_SGN:
      return give(texts::sgn);
    case IL_SIN:
      return give(header.hardwareSine ? texts::hardwareSin : texts::sin);
    case IL_SINCOS:
      return give(texts::sincos);
    case IL_SQRT:
      return give(texts::sqrt);
    case IL_SUB:
      return give(texts::sub);
    case IL_TAN:
      return give(texts::tan);
    case IL_TRANSPOSE:
      return control == 0 ? give(texts::transpose) : VS_UNSUPPORTED;
    case IL_TRUNC:
      return give(texts::trunc);
    // Valid instructions that only the interpreter can run.
    case IL_BREAK:
    case IL_BREAKC:
    case IL_CALLNZ:
    case IL_CONTINUE:
    case IL_CONTINUEC:
    case IL_ELSE:
    case IL_ENDIF:
    case IL_IF:
    case IL_IFC:
    case IL_NOISE:
      return VS_UNSUPPORTED;
    default:
      return VS_INVALID;
  }
}
