// Aggregate nodes that are expressions: built-in functions with several arguments, and texture lookups.
#include <algorithm>

#include "client/core/gl_zox.h"
#include "client/shaders/glsl/generator.h"

using namespace glslang;

namespace glsl {

namespace {

constexpr float halfPi = 1.5707964f, pi = 3.1415927f;
constexpr float nearZero = 1e-18f;  // the chip's floats end there

bool isConstructor(TOperator op) { return op > EOpConstructGuardStart && op < EOpConstructGuardEnd; }

}  // namespace

// Evaluated once each, from left to right; an argument keeps its value when a later one changes its variable.
std::vector<Operand> CodeGenerator::arguments(TIntermAggregate* node) {
  std::vector<Operand> values;
  std::vector<Mark> marks;
  for (TIntermNode* argument : node->getSequence()) {
    values.push_back(Value(argument));
    for (std::size_t i = values.size() - 1; i-- > 0;) values[i] = Preserve(values[i], marks[i]);
    marks.push_back(mark());
  }
  return values;
}

Operand CodeGenerator::TraverseAggregateNode(TIntermAggregate* node) {
  switch (node->getOp()) {
    case EOpSequence:
    case EOpScope:
      sequence({node->getSequence().data(), node->getSequence().size()});
      return {};
    case EOpFunction:
      functionDefinition(node);
      return {};
    case EOpFunctionCall:
      return functionCall(node);
    case EOpComma: {
      Operand last;
      for (TIntermNode* child : node->getSequence()) last = TraverseNode(child);
      return last;
    }
    case EOpConstructStruct:
      return constructStruct(node);
    case EOpTexture:
    case EOpTextureProj:
    case EOpTextureLod:
    case EOpTextureProjLod:
      return AddSamplerTextureOp(node);
    case EOpFtransform:
      return ftransform();
    default:
      return isConstructor(node->getOp()) ? Construct(node) : builtIn(node);
  }
}

Operand CodeGenerator::builtIn(TIntermAggregate* node) {
  std::vector<Operand> values = arguments(node);
  if (stopped_) return placeholder(node);
  values.resize(3, constantOperand(IL_0));
  const Operand &a = values[0], &b = values[1], &c = values[2];
  const Operand result = GetNewTemp(node);
  switch (node->getOp()) {
    case EOpMul:
      return AddVectorOp(IL_MUL, result, {a, b});
    case EOpVectorEqual:
      return compare(IL_EQ, result, a, b);
    case EOpVectorNotEqual:
      return compare(IL_NE, result, a, b);
    case EOpLessThan:
      return compare(IL_LT, result, a, b);
    case EOpGreaterThan:
      return compare(IL_GT, result, a, b);
    case EOpLessThanEqual:
      return compare(IL_LE, result, a, b);
    case EOpGreaterThanEqual:
    case EOpStep:
      return node->getOp() == EOpStep ? compare(IL_GE, result, b, a) : compare(IL_GE, result, a, b);
    case EOpAtan:
      return AddAtanOp(result, a, b);
    case EOpPow:
      return AddScalarOp(IL_POW, result, {a, b});
    case EOpMin:
      return AddVectorOp(IL_MIN, result, {a, b});
    case EOpMax:
      return AddVectorOp(IL_MAX, result, {a, b});
    case EOpClamp:
      return AddVectorOp(IL_CLAMP, result, {a, b, c});
    case EOpMix:
      return AddVectorOp(IL_LRP, result, {c, b, a});
    case EOpMod: {
      Operand whole = AddVectorOp(ilOpcodeToken(IL_DIV, IL_ZERO_LARGE), result, {a, b});
      AddVectorOp(IL_FLR, whole, {whole});
      whole.negate = true;
      return AddVectorOp(IL_MAD, result, {whole, b, a});
    }
    case EOpSmoothStep: {
      const Operand range = AddVectorOp(IL_SUB, GetNewTemp(a.type), {b, a});
      Operand t = GetNewTemp(node);
      AddVectorOp(IL_SUB, t, {c, a});
      t.saturate = true;
      AddVectorOp(ilOpcodeToken(IL_DIV, IL_ZERO_LARGE), t, {t, range});
      t.saturate = false;
      AddVectorOp(IL_MAD, result, {t, GetConstOperand(-2), GetConstOperand(3)});
      AddVectorOp(IL_MUL, result, {result, t});
      return AddVectorOp(IL_MUL, result, {result, t});
    }
    case EOpDistance:
      return AddVectorOp(IL_DIST, result, {ZeroUnusedCmp(a), ZeroUnusedCmp(b)});
    case EOpDot:
      if (a.width == 1) return AddVectorOp(IL_MUL, result, {a, b});
      return AddVectorOp(IL_DP4, result, {ZeroUnusedCmp(a), b});
    case EOpCross:
      return AddVectorOp(IL_CRS, result, {a, b});
    case EOpFaceForward:
      return AddVectorOp(IL_FACEFORWARD, result, {ZeroUnusedCmp(c), b, a});
    case EOpReflect:
      return AddVectorOp(IL_REFLECT, result, {a, ZeroUnusedCmp(b)});
    case EOpRefract:
      return refract(result, a, b, c);
    default:
      internalError("unexpected operator");
      return result;
  }
}

// The instruction is good between 0 and 1: atan(x) = pi/2 - atan(1/x) above.
Operand CodeGenerator::AddAtanOp(const Operand& result, const Operand& value) {
  const SymbolType& type = result.type;
  const Operand size = AddVectorOp(IL_ABS, GetNewTemp(type), {value});
  const Operand larger = AddVectorOp(IL_MAX, GetNewTemp(type), {size, constantOperand(IL_1)});
  const Operand quotient = AddVectorOp(IL_MIN, GetNewTemp(type), {size, constantOperand(IL_1)});
  AddVectorOp(IL_DIV, quotient, {quotient, larger});
  AddScalarOp(IL_ATAN, result, {quotient});
  const Operand rest = AddVectorOp(IL_SUB, quotient, {GetConstOperand(halfPi), result});
  constexpr std::uint32_t compareWithOne = 2;
  AddSelectOp(IL_GT, compareWithOne, result, size, rest, result);
  const Operand sign = AddVectorOp(IL_SGN, size, {value});
  return AddVectorOp(IL_MUL, result, {result, sign});
}

// The angle within the first eighth of the circle, then mirrored to where the point lies.
Operand CodeGenerator::AddAtanOp(const Operand& result, const Operand& y, const Operand& x) {
  const SymbolType& type = result.type;
  const Operand height = AddVectorOp(IL_ABS, GetNewTemp(type), {y}), width = AddVectorOp(IL_ABS, GetNewTemp(type), {x});
  const Operand larger = AddVectorOp(IL_MAX, GetNewTemp(type), {height, width});
  const Operand quotient = AddVectorOp(IL_MIN, GetNewTemp(type), {height, width});
  AddVectorOp(IL_MAX, larger, {larger, GetConstOperand(nearZero)});  // the origin lies at the angle 0
  AddVectorOp(IL_DIV, quotient, {quotient, larger});
  AddScalarOp(IL_ATAN, result, {quotient});
  return AddAtanQuadrantSelect(result, y, x, AddVectorOp(IL_SUB, height, {height, width}));
}

// `steep`: above zero where the point is higher than wide.
Operand CodeGenerator::AddAtanQuadrantSelect(const Operand& result, const Operand& y, const Operand& x,
                                             const Operand& steep) {
  const Operand mirrored = GetNewTemp(result.type);
  AddVectorOp(IL_SUB, mirrored, {GetConstOperand(halfPi), result});
  AddSelectOp(IL_GT, 0, result, steep, mirrored, result);
  AddVectorOp(IL_SUB, mirrored, {GetConstOperand(pi), result});
  AddSelectOp(IL_LT, 0, result, x, mirrored, result);
  Operand below = result;
  below.negate = true;
  return AddSelectOp(IL_LT, 0, result, y, below, result);
}

// eta * I - (eta * dot(N, I) + sqrt(k)) * N with k = 1 - eta^2 * (1 - dot(N, I)^2); nothing when k is negative.
Operand CodeGenerator::refract(const Operand& result, const Operand& i, const Operand& n, const Operand& eta) {
  const auto temporary = [&] { return GetNewTemp(DIMENSION_SCALAR); };
  const auto minus = [](Operand operand) {
    operand.negate = !operand.negate;
    return operand;
  };
  const Operand dot = AddVectorOp(IL_DP4, temporary(), {ZeroUnusedCmp(n), i});
  const Operand k = AddVectorOp(IL_MAD, temporary(), {minus(dot), dot, constantOperand(IL_1)});
  const Operand square = AddVectorOp(IL_MUL, temporary(), {eta, eta});
  AddVectorOp(IL_MAD, k, {minus(square), k, constantOperand(IL_1)});
  const Operand root = AddVectorOp(IL_ABS, temporary(), {k});
  AddScalarOp(IL_SQRT, root, {root});
  AddVectorOp(IL_MAD, root, {eta, dot, root});
  const Operand scaled = AddVectorOp(IL_MUL, GetNewTemp(result.type), {eta, i});
  AddVectorOp(IL_MAD, scaled, {minus(root), n, scaled});
  return AddSelectOp(IL_LT, 0, result, k, constantOperand(IL_0), scaled);
}

Operand CodeGenerator::ftransform() {
  const Operand vertex = CreateBuiltInSymbol("gl_Vertex", FREQ_ATTRIBUTE, DIMENSION_VEC4, GL_FLOAT_VEC4);
  const Operand result = GetNewTemp(DIMENSION_VEC4);
  if (options_.ftransformUsesMvpMatrix)
    return AddReverseMatrixOp(
        result, CreateBuiltInSymbol("gl_ModelViewProjectionMatrix", FREQ_UNIFORM, DIMENSION_MAT4, GL_FLOAT_MAT4),
        vertex);
  return AddMatrixOp(
      result, vertex,
      CreateBuiltInSymbol("gl_ModelViewProjectionMatrixTranspose", FREQ_UNIFORM, DIMENSION_MAT4, GL_FLOAT_MAT4));
}

Operand CodeGenerator::AddSamplerTextureOp(TIntermAggregate* node) {
  const TIntermSequence& children = node->getSequence();
  const Operand sampler = TraverseNode(children[0]);
  const bool third = children.size() > 2;
  const auto [coordinates, level] =
      third ? values(children[1], children[2]) : Pair{Value(children[1]), constantOperand(IL_0)};
  if (stopped_ || !sampler.symbol || !isSampler(sampler.type.dimension)) return placeholder(node);

  const TOperator op = node->getOp();
  const bool projective = op == EOpTextureProj || op == EOpTextureProjLod;
  const bool explicitLevel = op == EOpTextureLod || op == EOpTextureProjLod;
  const SymbolDimension dimension = sampler.type.dimension;
  const bool shadow = dimension == DIMENSION_SAMPLER_1D_SHADOW || dimension == DIMENSION_SAMPLER_2D_SHADOW;
  constexpr std::uint32_t levelControl = 1u << 9, alwaysCompare = 1u << 10;

  if (sampler.symbol->type.isArray && !sampler.relativeAddress)
    sampler.symbol->AddArrayElementUsed(sampler.registerOffset);
  const std::uint32_t control = (explicitLevel ? levelControl : 0) | (shadow ? alwaysCompare : 0);
  return AddNewStyleTextureOp(ilOpcodeToken(third ? IL_TEXLOD : IL_TEX, control), projective, sampler, coordinates,
                              level);
}

Operand CodeGenerator::AddNewStyleTextureOp(std::uint32_t token, bool projective, const Operand& sampler,
                                            const Operand& coordinates, const Operand& level) {
  constexpr std::uint32_t divideByW = 3u << ilDivideShift;
  const Operand result = GetNewTemp(DIMENSION_VEC4);
  Instruction lookup{token};
  lookup.destination = reference(result, destinationModifier(result));
  lookup.sources[0] = reference(coordinates, sourceModifier(coordinates) | (projective ? divideByW : 0));
  lookup.sources[1] = reference(level, sourceModifier(level));
  lookup.sources[2] = reference(sampler, 0);
  code().push_back(lookup);
  return result;
}

}  // namespace glsl
