// Texture lookups and noise.
#include "client/shaders/glsl/compiler.h"

using namespace glslang;

namespace glsl {

// [sampler, coordinates, bias or level]
void TZOXCompiler::AddSamplerTextureOp(TIntermAggregate* node, bool hasThirdArgument, bool projective, bool shadow) {
  constexpr std::uint32_t levelControl = 1u << 9, alwaysCompare = 1u << 10;
  const bool explicitLevel = node->getOp() == EOpTextureLod || node->getOp() == EOpTextureProjLod;
  StackReverse(node->getSequence().size());
  const Operand sampler = pop();
  const std::uint32_t id = sampler.symbol ? sampler.symbol->GetILID() & 0xFF : 0;
  const Operand result = operandOn(GetNewTemp(DIMENSION_VEC4));
  const auto lookUp = [&](std::uint32_t number) {
    push(result);
    AddNewStyleTextureOp(ilOpcodeToken(hasThirdArgument ? IL_TEXLOD : IL_TEX,
                                       number | (explicitLevel ? levelControl : 0) | (shadow ? alwaysCompare : 0)),
                         projective);
  };
  if (!sampler.indexSymbol) return lookUp(id);

  // An instruction names its sampler, so each element has its own. An index beyond them means the last.
  Operand index = operandOn(sampler.indexSymbol);
  index.swizzle = sampler.indexSwizzle;
  const std::size_t arguments = hasThirdArgument ? 2 : 1;
  const std::vector<Operand> waiting(operandStack.end() - static_cast<std::ptrdiff_t>(arguments), operandStack.end());
  const int last = sampler.symbol->GetType().count - 1;
  for (int e = 0; e <= last; ++e) {
    if (e < last) {
      const Operand compared[] = {index, replicated(operandOn(AddFloatConstantDef({static_cast<float>(e)})), 0)};
      appendSimpleOpCode(currentFunction->code, ilOpcodeToken(IL_IFC, IL_EQ), {}, compared, nullptr, false);
    }
    if (e) operandStack.insert(operandStack.end(), waiting.begin(), waiting.end());
    lookUp(id + static_cast<std::uint32_t>(e));
    if (e < last) {
      pop();
      flow(IL_ELSE);
    }
  }
  for (int e = 0; e < last; ++e) flow(IL_ENDIF);
}

// [bias or level, coordinates, result]
void TZOXCompiler::AddNewStyleTextureOp(std::uint32_t op, bool projective) {
  constexpr std::uint32_t divideByW = 3u << ilDivideShift;
  const Operand result = pop();
  const auto operand = [&](const Operand& o, std::uint32_t modifier) {
    flow(ilRegister(o.symbol ? o.symbol->GetRegType() : IL_REG_TEMP,
                    static_cast<std::uint32_t>(o.symbol ? GetRegNumber(o.symbol) : 0)) |
         ilHasModifier);
    flow(modifier);
  };
  // This instruction has no room for an address.
  const auto plain = [&](const Operand& o) { return o.relativeAddress ? kept(o) : o; };
  const Operand coordinates = plain(pop());
  const Operand level = ilOpcodeOf(op) == IL_TEXLOD ? plain(replicated(pop(), 0)) : Operand{};
  flow(op);
  operand(result, ilWriteAll);
  operand(coordinates, sourceModifier(coordinates) | (projective ? divideByW : 0));
  if (ilOpcodeOf(op) == IL_TEXLOD) operand(level, sourceModifier(level));
  push(result);
}

void TZOXCompiler::AddNoiseOp(TIntermUnary* node) {
  TraverseValue(node->getOperand());
  push(nodeTemp(node));
  AddVectorOp(IL_NOISE, 2);
}

}  // namespace glsl
