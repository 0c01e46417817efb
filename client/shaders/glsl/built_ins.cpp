// Built-in functions with several arguments.
#include <algorithm>

#include "client/shaders/glsl/compiler.h"

using namespace glslang;

namespace glsl {

namespace {

// A function that a single instruction computes, with one source for each argument.
struct BuiltIn {
  TOperator op;
  std::uint32_t opcode;
  bool inOrder;  // the first argument is the first source; else the last one is
  bool isWhole;  // uses four components, whatever the arguments have
};
// The order matters for mix(x, y, a): IL_LRP takes the weight first, so its sources are a, y, x.
constexpr BuiltIn builtIns[] = {
    {EOpMul, IL_MUL, false, false},
    {EOpMin, IL_MIN, false, false},
    {EOpMax, IL_MAX, false, false},
    {EOpClamp, IL_CLAMP, true, false},
    {EOpMix, IL_LRP, false, false},
    {EOpPow, IL_POW, true, false},
    {EOpCross, IL_CRS, true, false},
    {EOpDot, IL_DP4, false, true},
    {EOpDistance, IL_DIST, false, true},
    {EOpReflect, IL_REFLECT, true, true},
    {EOpFaceForward, IL_FACEFORWARD, false, true},
};

struct Comparison {
  TOperator op;
  ILRelation relation;
};
constexpr Comparison comparisons[] = {
    {EOpVectorEqual, IL_EQ}, {EOpVectorNotEqual, IL_NE}, {EOpLessThan, IL_LT},
    {EOpGreaterThan, IL_GT}, {EOpLessThanEqual, IL_LE},  {EOpGreaterThanEqual, IL_GE},
};

}  // namespace

// The arguments are on the operand stack, the last one on top.
void TZOXCompiler::addBuiltIn(TIntermAggregate* node) {
  const TOperator op = node->getOp();
  const std::size_t count = node->getSequence().size();
  const Operand result = nodeTemp(node);
  const auto* const builtIn = std::ranges::find(builtIns, op, &BuiltIn::op);
  if (builtIn != std::end(builtIns)) {
    // A four-component instruction also reads lanes that a shorter vector lacks. With zeros there,
    // the dot product of (1, 2) and (3, 4) is 3 + 8 + 0 + 0 = 11. Only the arguments of this call
    // are touched, not operands below them.
    if (builtIn->isWhole) std::for_each_n(operandStack.rbegin(), count, ZeroUnusedCmp);
    if (builtIn->inOrder) StackReverse(count);
    push(result);
    return op == EOpPow ? AddScalarOp(IL_POW, 3) : AddVectorOp(builtIn->opcode, static_cast<int>(count) + 1);
  }
  const auto* const comparison = std::ranges::find(comparisons, op, &Comparison::op);
  if (comparison != std::end(comparisons)) {
    // Brings the first argument to the top, so that it is the left side of the relation.
    StackSwap();
    return AddCompareOp(comparison->relation, false, IL_MUL);
  }
  switch (op) {
    case EOpStep:
      // step(edge, x) is x >= edge, and x is already on top, so no swap is needed.
      return AddCompareOp(IL_GE, false, IL_MUL);
    case EOpMod:
      return addMod(result);
    case EOpSmoothStep:
      return addSmoothStep(result);
    case EOpRefract:
      return addRefract(result);
    case EOpAtan:
      return addAtan2(result);
    default:
      internalError("unexpected operator");
      // Drops the arguments and leaves one result, as a successful call does.
      operandStack.resize(operandStack.size() - count);
      push(result);
  }
}

// x - y * floor(x / y): for 5.5 and 2 the floor is 2 and the result 1.5. For -1 and 3 the floor is
// -1 and the result 2, so the result takes the sign of y.
void TZOXCompiler::addMod(const Operand& result) {
  const Operand y = pop(), x = pop();
  vectorOp(IL_DIV, result, {x, y});
  vectorOp(IL_FLR, result, {result});
  push(vectorOp(IL_MAD, result, {negated(result), y, x}));
}

// t * t * (3 - 2 * t), where t goes from 0 to 1 between the edges
void TZOXCompiler::addSmoothStep(const Operand& result) {
  const Operand x = pop(), end = pop(), start = pop();
  const Operand range = vectorOp(IL_SUB, another(result), {end, start});
  Operand t = vectorOp(IL_SUB, another(result), {x, start});
  // Saturation clamps the quotient to 0 to 1 as it is written. It belongs to the destination only,
  // so it is removed before t is read. For t = 0.5 the steps below give 2, 1 and 0.5.
  t.swizzle |= swizzleSaturate;
  vectorOp(IL_DIV, t, {t, range});
  t.swizzle &= ~swizzleSaturate;
  vectorOp(IL_MAD, result, {t, negated(GetConstOperand(1)), GetConstOperand(0)});
  vectorOp(IL_MUL, result, {result, t});
  push(vectorOp(IL_MUL, result, {result, t}));
}

// eta * I - (eta * dot(N, I) + sqrt(k)) * N with k = 1 - eta^2 * (1 - dot(N, I)^2); 0.0 if k is negative.
void TZOXCompiler::addRefract(const Operand& result) {
  const Operand eta = pop();
  Operand n = pop();
  const Operand i = pop(), one = constantOperand(SWIZ_ONE);
  // Clearing the unused lanes of one factor is enough, since they multiply those of the other.
  ZeroUnusedCmp(n);
  const auto scalar = [&] { return operandOn(GetNewTemp(DIMENSION_SCALAR)); };
  const Operand dot = vectorOp(IL_DP4, scalar(), {n, i});
  const Operand k = vectorOp(IL_MAD, scalar(), {negated(dot), dot, one});
  const Operand square = vectorOp(IL_MUL, scalar(), {eta, eta});
  vectorOp(IL_MAD, k, {negated(square), k, one});
  // Keeps the square root defined for a negative k. With eta = 2 and a dot product of 0, k is 1 -
  // 4 = -3; the root of 3 is computed, but the final selection returns 0.
  const Operand root = vectorOp(IL_ABS, scalar(), {k});
  scalarOp(IL_SQRT, root, {root});
  vectorOp(IL_MAD, root, {eta, dot, root});
  const Operand scaled = vectorOp(IL_MUL, another(result), {eta, i});
  vectorOp(IL_MAD, scaled, {negated(root), n, scaled});
  push(selectOp(IL_LT, 0, result, k, constantOperand(SWIZ_ZERO), scaled));
}

// A matrix times a vector equals the vector times the transposed matrix, so both options give the
// same position. The choice of uniform and of multiplication must therefore change together.
void TZOXCompiler::addFtransform() {
  const Operand vertex = CreateBuiltInSymbol("gl_Vertex", DIMENSION_VEC4, TType(EbtFloat, EvqVaryingIn, 4));
  const bool direct = compilerOptions.ftransformUsesMvpMatrix;
  const Operand matrix =
      CreateBuiltInSymbol(direct ? "gl_ModelViewProjectionMatrix" : "gl_ModelViewProjectionMatrixTranspose",
                          DIMENSION_MAT4, TType(EbtFloat, EvqUniform, 0, 4, 4));
  push(vertex);
  push(matrix);
  push(operandOn(GetNewTemp(DIMENSION_VEC4)));
  direct ? AddReverseMatrixOp() : AddMatrixOp();
}

}  // namespace glsl
