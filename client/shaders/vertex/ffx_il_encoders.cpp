// IL encoders of the fixed-function generator.
#include <algorithm>

#include "client/context/chip/program_routines.h"
#include "client/context/shaders/tokens.h"
#include "client/shaders/vertex/ffx.h"
#include "client/shaders/vertex/il_program.h"

namespace {

// Builds the destination operand. The write mask comes from `destination` alone, as mask bits in
// `prepared` are dropped: writing x and w gives 1 | 8 = 9. A colour register also loses the other
// prepared bits, such as saturation, and has its modifier flag set even when the four lanes are
// written.
ILOperand ffxILSetDestination(const FfxDestination& destination, std::uint32_t prepared) {
  const auto type = static_cast<ILRegisterType>(destination.file);
  const auto number = static_cast<std::uint32_t>(destination.index);
  std::uint32_t mask = 0;
  for (unsigned i = 0; i < 4; ++i) mask |= static_cast<std::uint32_t>(destination.write[i]) << i;
  // Colours always have a modifier, with the write mask alone: they are clamped when the vertex is drawn.
  const bool isColor = type == IL_REG_COLOR || type == IL_REG_SECONDARY;
  const std::uint32_t modifier = (isColor ? 0 : prepared & ~ilWriteAll) | ilWriteMask(mask);
  if (!isColor) return ilDestination(type, number, modifier);
  return {ilRegister(type, number) | ilHasModifier, modifier};
}

// Packs four bits per lane: the select in the low three, the negation in the fourth. Selects {2,
// 1, 0, 5} with lane 0 negated give 0xA | 1 << 4 | 0 << 8 | 5 << 12 = 0x501A.
ILOperand sourceOperand(const FfxSource& source) {
  std::uint32_t modifier = 0;
  for (unsigned i = 0; i < 4; ++i)
    modifier |= (static_cast<std::uint32_t>(source.select[i]) & 7) << 4 * i | std::uint32_t{source.negate[i]}
                                                                                  << (4 * i + 3);
  return ilSource(static_cast<ILRegisterType>(source.file), static_cast<std::uint32_t>(source.index), modifier);
}

// `prepared`: modifier bits besides the write mask.
void emit(FfxProgram* program, std::uint32_t opcodeToken, const FfxDestination& destination,
          std::initializer_list<const FfxSource*> sources, std::uint32_t prepared = 0) {
  // The stream takes the opcode with its destination first and then the sources in operand order,
  // so `sources` has to be listed as the instruction reads them.
  ILTokenStream& stream = program->il->stream;
  ilEmit(stream, program->context, opcodeToken, {ffxILSetDestination(destination, prepared)});
  for (const FfxSource* source : sources) ilEmitOperand(stream, program->context, sourceOperand(*source));
}

// A four-component temporary, allocated while this object lives.
class Temporary {
 public:
  // The descriptor starts with index -1, and the destructor frees only a register whose index was
  // filled in.
  explicit Temporary(FfxProgram* program) : program_(program) {
    program->allocateTemp(program, FFX_TEMP_WHOLE, &descriptor_);
  }
  ~Temporary() {
    if (descriptor_.index >= 0) program_->freeTemp(program_, &descriptor_);
  }
  // A copy would free the same register a second time.
  Temporary(const Temporary&) = delete;
  Temporary& operator=(const Temporary&) = delete;

  FfxDestination target(bool x = true, bool y = true, bool z = true, bool w = true) const {
    return {IL_REG_TEMP, descriptor_.index, {x, y, z, w}};
  }
  FfxSource source() const { return {IL_REG_TEMP, descriptor_.index, {0, 1, 2, 3}, {}}; }
  FfxSource w() const { return {IL_REG_TEMP, descriptor_.index, {3, 3, 3, 3}, {}}; }

 private:
  FfxProgram* program_;
  FfxTempDescriptor descriptor_ = {FFX_TEMP_WHOLE, -1, {}, {}};
};

// Spreads one lane, with its negation, over the four: selects {0, 0, 0, 3} with lane 3 become {3,
// 3, 3, 3}.
FfxSource replicated(const FfxSource& source, int lane) {
  FfxSource result = source;
  std::ranges::fill(result.select, source.select[lane]);
  std::ranges::fill(result.negate, source.negate[lane]);
  return result;
}

constexpr std::uint32_t saturated = ilSaturate;

}  // namespace

// The encoders share one signature whatever their operand count, so they can be called through a
// single function pointer type. Operands that an instruction doesn't need are left unread.
#define ENCODER(name)                                                                               \
  extern "C" void __glZOXTCLFFXOpcode##name(FfxProgram* program, const FfxDestination& destination, \
                                            const FfxSource& a, const FfxSource& b, const FfxSource& c)

#define ONE(name, opcode) \
  ENCODER(name) { emit(program, opcode, destination, {&a}); }
#define TWO(name, opcode) \
  ENCODER(name) { emit(program, opcode, destination, {&a, &b}); }

// The dot product covers four components. A caller that wants three has to select 0 for w in one
// of the operands.
TWO(DotProduct, IL_DP4)
ONE(Move, IL_MOV)
TWO(Multiply, IL_MUL)
TWO(Add, IL_ADD)
TWO(Minimum, IL_MIN)
TWO(Maximum, IL_MAX)
TWO(SetLessThan, ilOpcodeToken(IL_SET, IL_LT))
TWO(SetGreaterThanEqual, ilOpcodeToken(IL_SET, IL_GE))
ONE(Flt2FixDXRnd, IL_ROUND)
ONE(RecipFF, ilOpcodeToken(IL_RCP, IL_ZERO_ZERO))
ONE(RecipSqrtFF, ilOpcodeToken(IL_RSQ, IL_ZERO_ZERO))
ONE(ExpBase2, IL_EXP2)
ONE(ExpBaseE, IL_EXPE)
TWO(PowerFuncFF, IL_POW)
ENCODER(MultiplyAdd) { emit(program, IL_MAD, destination, {&a, &b, &c}); }
ENCODER(PowerFuncFF_Clamp01) { emit(program, IL_POW, destination, {&a, &b}, saturated); }

// Computes 2 * a * b + c. The register of `a` is doubled with plain selects, and the selects and
// negations of `a` are applied only when the copy is read; using them in both instructions would
// swizzle and negate twice.
ENCODER(MultiplyX2Add) {
  const Temporary t(program);
  const FfxSource plain = {a.file, a.index, {0, 1, 2, 3}, {}};
  emit(program, IL_ADD, t.target(), {&plain, &plain});
  FfxSource twice = a;
  twice.file = IL_REG_TEMP;
  twice.index = t.source().index;
  emit(program, IL_MAD, destination, {&twice, &b, &c});
}

// Clamps the w lane of a * b to the range from lane 0 to lane 3 of `c`, and writes that one number
// to the lanes of the destination. With a product of 1.5 and limits 0 and 1, the maximum leaves
// 1.5 and the minimum gives 1.
ENCODER(MultiplyClamp) {
  const Temporary t(program);
  const FfxSource low = replicated(c, 0), high = replicated(c, 3), product = t.w();
  emit(program, IL_MUL, t.target(), {&a, &b});
  emit(program, IL_MAX, t.target(), {&product, &low});
  emit(program, IL_MIN, destination, {&product, &high});
}

// IL_LIT takes its inputs from one register: the diffuse dot product in x, the specular one in y
// and the exponent in w. They are gathered by three masked moves, so `b` is read through its first
// select, `a` through its second and `c` through its fourth. Scalars therefore have to be
// replicated over the lanes by the caller. Lane z stays unwritten, as the instruction doesn't read
// it.
ENCODER(LightCoeffDX) {
  const Temporary t(program);
  emit(program, IL_MOV, t.target(true, false, false, false), {&b});
  emit(program, IL_MOV, t.target(false, true, false, false), {&a});
  emit(program, IL_MOV, t.target(false, false, false, true), {&c});
  const FfxSource coefficients = t.source();
  emit(program, IL_LIT, destination, {&coefficients});
}
