// Vertex-engine encoders of the fixed-function generator: each emits one native instruction.
#include <cstring>

#include "client/context/chip/program_routines.h"
#include "client/context/context.h"
#include "client/shaders/vertex/ffx.h"

namespace {

std::uint32_t sourceWord(const FfxSource& source) {
  std::uint32_t selects = 0, negate = 0;
  for (unsigned i = 0; i < 4; ++i) {
    selects |= (static_cast<std::uint32_t>(source.select[i]) & 7) << 3 * i;
    negate |= std::uint32_t{source.negate[i]} << i;
  }
  return pvsSource(static_cast<std::uint32_t>(source.file), static_cast<std::uint32_t>(source.index), selects, negate);
}

std::uint32_t ffxPvsEncodeOpWord(PvsOperation operation, const FfxDestination& to) {
  std::uint32_t mask = 0;
  for (unsigned i = 0; i < 4; ++i) mask |= std::uint32_t{to.write[i]} << i;
  return pvsDestination(operation, static_cast<std::uint32_t>(to.file), static_cast<std::uint32_t>(to.index), mask);
}

// If memory runs out, the code is freed and the program counts as too long.
void append(FfxProgram* program, const PvsInstruction& instruction) {
  constexpr std::uint32_t growth = 32;
  if (program->instructionCount > ffxInstructionLimit && !program->instructions) return;
  if (program->instructionCount == program->instructionCapacity) {
    const ContextImports& imports = program->context->imports;
    const std::size_t capacity = program->instructionCapacity + growth;
    auto* larger = static_cast<PvsInstruction*>(imports.malloc(capacity * sizeof(PvsInstruction)));
    if (larger && program->instructions)
      std::memcpy(larger, program->instructions, program->instructionCount * sizeof(PvsInstruction));
    imports.free(program->instructions);
    program->instructions = larger;
    if (!larger) {
      program->instructionCount = ffxInstructionLimit + 1;
      return;
    }
    program->instructionCapacity += growth;
  }
  program->instructions[program->instructionCount++] = instruction;
}

}  // namespace

#define ENCODER(name)                                                                               \
  extern "C" void __TavikTCLFFXOpcode##name(FfxProgram* program, const FfxDestination& destination, \
                                            const FfxSource& a, const FfxSource& b, const FfxSource& c)

// Unused source words repeat a used one.
#define ONE(name, operation)                                                           \
  ENCODER(name) {                                                                      \
    const std::uint32_t word = sourceWord(a);                                          \
    append(program, {{ffxPvsEncodeOpWord(operation, destination), word, word, word}}); \
  }
#define TWO(name, operation)                                                                    \
  ENCODER(name) {                                                                               \
    const std::uint32_t word = sourceWord(b);                                                   \
    append(program, {{ffxPvsEncodeOpWord(operation, destination), sourceWord(a), word, word}}); \
  }
#define THREE(name, operation)                                                                                    \
  ENCODER(name) {                                                                                                 \
    append(program, {{ffxPvsEncodeOpWord(operation, destination), sourceWord(a), sourceWord(b), sourceWord(c)}}); \
  }

TWO(DotProduct, PVS_DOT_PRODUCT)
TWO(Multiply, PVS_MULTIPLY)
TWO(Add, PVS_ADD)
THREE(MultiplyAdd, PVS_MULTIPLY_ADD)
THREE(MultiplyX2Add, PVS_MULTIPLY_X2_ADD)
THREE(MultiplyClamp, PVS_MULTIPLY_CLAMP)
TWO(Minimum, PVS_MINIMUM)
TWO(Maximum, PVS_MAXIMUM)
TWO(SetLessThan, PVS_SET_LESS_THAN)
TWO(SetGreaterThanEqual, PVS_SET_GREATER_THAN_EQUAL)
ONE(Flt2FixDXRnd, PVS_FLT2FIX_DX_RND)
ONE(RecipFF, PVS_RECIP_FF)
ONE(RecipSqrtFF, PVS_RECIP_SQRT_FF)
ONE(ExpBase2, PVS_EXP_BASE2)
ONE(ExpBaseE, PVS_EXP_BASE_E)
TWO(PowerFuncFF, PVS_POWER_FUNC_FF)
TWO(PowerFuncFF_Clamp01, PVS_POWER_FUNC_FF_CLAMP01)
THREE(LightCoeffDX, PVS_LIGHT_COEFF_DX)

// A multiplication by 1.0.
ENCODER(Move) {
  const std::uint32_t word = sourceWord(a), one = pvsWithLanes(word, pvsOnes);
  append(program, {{ffxPvsEncodeOpWord(PVS_MULTIPLY, destination), word, one, one}});
}
