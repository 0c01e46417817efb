// Operators with one and two operands, and the built-in functions that the front end turns into such.
#include <algorithm>

#include "client/shaders/glsl/generator.h"

using namespace glslang;

namespace glsl {

namespace {

constexpr std::uint32_t zeroIsLarge = IL_ZERO_LARGE;

Operand column(Operand matrix, int i) {
  matrix.registerOffset += i;
  matrix.type = {static_cast<SymbolDimension>(componentsOf(matrix.type.dimension) - 1)};
  return matrix;
}

Operand replicated(const Operand& vector, int i) { return component(vector, i); }

struct ScalarFunction {
  TOperator op;
  std::uint32_t token;
};
// Each component by itself; the IL has only the scalar.
constexpr ScalarFunction scalarFunctions[] = {
    {EOpAsin, IL_ASIN}, {EOpAcos, IL_ACOS},
    {EOpExp, IL_EXPE},  {EOpLog, ilOpcodeToken(IL_LN, zeroIsLarge)},
    {EOpExp2, IL_EXP2}, {EOpLog2, ilOpcodeToken(IL_LOG2, zeroIsLarge)},
    {EOpSqrt, IL_SQRT}, {EOpInverseSqrt, ilOpcodeToken(IL_RSQ, zeroIsLarge)},
};
constexpr ScalarFunction angleFunctions[] = {{EOpSin, IL_SIN}, {EOpCos, IL_COS}, {EOpTan, IL_TAN}};
constexpr ScalarFunction vectorFunctions[] = {
    {EOpAbs, IL_ABS},   {EOpSign, IL_SGN}, {EOpFloor, IL_FLR}, {EOpCeil, IL_CEIL},
    {EOpFract, IL_FRC}, {EOpDPdx, IL_DSX}, {EOpDPdy, IL_DSY},  {EOpFwidth, IL_FWIDTH},
};

bool isArithmetic(TOperator op) {
  return op == EOpAdd || op == EOpSub || op == EOpMul || op == EOpDiv || op == EOpVectorTimesScalar ||
         op == EOpMatrixTimesScalar || op == EOpMatrixTimesMatrix || op == EOpVectorTimesMatrix ||
         op == EOpMatrixTimesVector;
}

template <class Table>
const ScalarFunction* find(const Table& table, TOperator op) {
  const auto row = std::ranges::find(table, op, &ScalarFunction::op);
  return row == std::end(table) ? nullptr : &*row;
}

}  // namespace

// ---- Two operands ---------------------------------------------------------------------------------------------------

Operand CodeGenerator::TraverseBinaryNode(TIntermBinary* node) {
  TIntermTyped* const left = node->getLeft();
  TIntermTyped* const right = node->getRight();
  const TOperator op = node->getOp();
  switch (op) {
    case EOpIndexDirect:
      return constantIndex(TraverseNode(left), indexOf(right));
    case EOpIndexIndirect:
      return variableIndex(node);
    case EOpIndexDirectStruct:
      return member(node);
    case EOpVectorSwizzle:
      return swizzle(node);
    case EOpLogicalAnd:
    case EOpLogicalOr:
      return logical(node);
    case EOpAssign: {
      const Operand value = Value(right);
      const Mark after = mark();
      const Operand target = TraverseNode(left);
      return assign(target, Preserve(value, after));
    }
    default:
      break;
  }

  constexpr struct {
    TOperator assignment, op;
  } assignments[] = {
      {EOpAddAssign, EOpAdd},
      {EOpSubAssign, EOpSub},
      {EOpMulAssign, EOpMul},
      {EOpDivAssign, EOpDiv},
      {EOpVectorTimesScalarAssign, EOpMul},
      {EOpMatrixTimesScalarAssign, EOpMul},
      {EOpVectorTimesMatrixAssign, EOpVectorTimesMatrix},
      {EOpMatrixTimesMatrixAssign, EOpMatrixTimesMatrix},
  };
  for (const auto& row : assignments) {
    if (row.assignment != op) continue;
    const Operand value = Value(right);
    const Mark after = mark();
    const Operand target = TraverseNode(left);
    return assign(target, arithmetic(row.op, node, ReadOperand(target), Preserve(value, after)));
  }

  // a + b + c ... is a tree as deep as it is long, so its left branch is walked without recursion.
  std::vector<TIntermBinary*> chain = {node};
  while (TIntermBinary* inner = chain.back()->getLeft()->getAsBinaryNode()) {
    if (!isArithmetic(inner->getOp())) break;
    chain.push_back(inner);
  }
  Operand value = Value(chain.back()->getLeft());
  for (; !chain.empty() && !stopped_; chain.pop_back()) {
    TIntermBinary* const next = chain.back();
    const Mark after = mark();
    const Operand second = Value(next->getRight());
    const Operand first = Preserve(value, after);
    const bool equality = next->getOp() == EOpEqual || next->getOp() == EOpNotEqual;
    value = equality ? AddCompareOp(next->getOp() == EOpEqual, next->getLeft()->getType(), first, second)
                     : arithmetic(next->getOp(), next, first, second);
  }
  return value;
}

Operand CodeGenerator::arithmetic(TOperator op, const TIntermTyped* node, const Operand& left, const Operand& right) {
  const Operand result = GetNewTemp(node);
  switch (op) {
    case EOpAdd:
      return AddVectorOp(IL_ADD, result, {left, right});
    case EOpSub:
      return AddVectorOp(IL_SUB, result, {left, right});
    case EOpMul:
    case EOpVectorTimesScalar:
    case EOpMatrixTimesScalar:
      return AddVectorOp(IL_MUL, result, {left, right});
    case EOpDiv:
      if (node->getBasicType() == EbtInt) return integerDivision(result, left, right);
      return AddVectorOp(ilOpcodeToken(IL_DIV, zeroIsLarge), result, {left, right});
    case EOpLessThan:
      return compare(IL_LT, result, left, right);
    case EOpGreaterThan:
      return compare(IL_GT, result, left, right);
    case EOpLessThanEqual:
      return compare(IL_LE, result, left, right);
    case EOpGreaterThanEqual:
      return compare(IL_GE, result, left, right);
    case EOpLogicalXor:
      return compare(IL_NE, result, left, right);
    case EOpVectorTimesMatrix:
      return AddMatrixOp(result, left, right);
    case EOpMatrixTimesVector:
      return AddReverseMatrixOp(result, left, right);
    case EOpMatrixTimesMatrix:
      return AddMatrixTimesMatrixOp(result, left, right);
    default:
      internalError("unexpected operator");
      return result;
  }
}

// Half a unit away from zero: a quotient that is whole must not fall below itself by a rounding error.
Operand CodeGenerator::integerDivision(const Operand& result, const Operand& left, const Operand& right) {
  AddVectorOp(IL_SGN, result, {left});
  AddVectorOp(IL_MAD, result, {result, GetConstOperand(0.5f), left});
  AddVectorOp(ilOpcodeToken(IL_DIV, zeroIsLarge), result, {result, right});
  return AddVectorOp(IL_TRUNC, result, {result});
}

Operand CodeGenerator::AddCompareOp(bool equal, const TType& type, const Operand& left, const Operand& right) {
  const Operand result = GetNewTemp(DIMENSION_SCALAR);
  std::vector<std::uint8_t> registers;
  appendRegisters(type, registers);
  if (registers.size() == 1 && registers[0] == 1) return compare(equal ? IL_EQ : IL_NE, result, left, right);

  // Sums up the components that differ.
  Operand sum;
  for (std::size_t r = 0; r < registers.size() && !stopped_; ++r) {
    const SymbolType shape = {static_cast<SymbolDimension>(registers[r] - 1)};
    const auto part = [&](Operand operand) {
      if (!operand.isSingleRegister()) operand.registerOffset += static_cast<std::int32_t>(r);
      operand.type = shape;
      operand.width = std::min(operand.width, registers[r]);
      return operand;
    };
    const Operand differs = compare(IL_NE, GetNewTemp(shape), part(left), part(right));
    Operand any = GetNewTemp(DIMENSION_SCALAR);
    any.saturate = true;
    AddVectorOp(IL_DP4, any, {ZeroUnusedCmp(differs), differs});
    any.saturate = false;
    sum = sum.width ? AddVectorOp(IL_MAX, GetNewTemp(DIMENSION_SCALAR), {sum, any}) : any;
  }
  return equal ? compare(IL_EQ, result, sum, constantOperand(IL_0)) : sum;
}

// vector * matrix: a dot product with each column.
Operand CodeGenerator::AddMatrixOp(const Operand& result, const Operand& vector, const Operand& matrix) {
  for (int i = 0; i < result.width; ++i) {
    const Operand to = component(result, i), from = column(matrix, i);
    if (result.width == 2)
      AddVectorOp(IL_DP2ADD, to, {from, vector, constantOperand(IL_0)});
    else
      AddVectorOp(result.width == 3 ? IL_DP3 : IL_DP4, to, {from, vector});
  }
  return result;
}

// matrix * vector: the columns, weighted.
Operand CodeGenerator::AddReverseMatrixOp(const Operand& result, const Operand& matrix, const Operand& vector) {
  const int last = vector.width - 1;
  AddVectorOp(IL_MUL, result, {column(matrix, last), replicated(vector, last)});
  for (int i = last - 1; i >= 0; --i) AddVectorOp(IL_MAD, result, {column(matrix, i), replicated(vector, i), result});
  return result;
}

Operand CodeGenerator::AddMatrixTimesMatrixOp(const Operand& result, const Operand& left, const Operand& right) {
  for (int i = 0; i < componentsOf(result.type.dimension); ++i)
    AddReverseMatrixOp(column(result, i), left, column(right, i));
  return result;
}

// The right operand is computed in any case when that changes nothing: straight code is what the chip runs.
Operand CodeGenerator::logical(TIntermBinary* node) {
  const bool isAnd = node->getOp() == EOpLogicalAnd;
  const Operand left = Value(node->getLeft());
  const Mark after = mark();
  const Operand right = Value(node->getRight());
  const Operand result = GetNewTemp(DIMENSION_SCALAR);
  if (after.effects == effects_) return AddVectorOp(isAnd ? IL_MUL : IL_MAX, result, {left, right});

  AddVectorOp(IL_MOV, result, {right});
  flow(IL_ENDIF);
  insertAt(after.position, [&] {
    AddVectorOp(IL_MOV, result, {constantOperand(isAnd ? IL_0 : IL_1)});
    AddIfConditionOp(isAnd ? IL_GT : IL_LE, left);
  });
  return result;
}

// ---- One operand ----------------------------------------------------------------------------------------------------

Operand CodeGenerator::increment(TIntermUnary* node, bool valueNeeded) {
  const TOperator op = node->getOp();
  const bool post = op == EOpPostIncrement || op == EOpPostDecrement;
  const Operand variable = TraverseNode(node->getOperand());
  Operand old = ReadOperand(variable);
  if (post && valueNeeded) {
    const Operand kept = GetNewTemp(node);
    move(kept, old);
    old = kept;
  }
  const bool up = op == EOpPostIncrement || op == EOpPreIncrement;
  const Operand updated = AddVectorOp(up ? IL_ADD : IL_SUB, GetNewTemp(node), {old, constantOperand(IL_1)});
  assign(variable, updated);
  return post ? old : variable;
}

// All components of one vector combined.
Operand CodeGenerator::AddComponentWiseVectorOp(std::uint32_t token, const Operand& result, const Operand& vector) {
  Operand value = component(vector, 0);
  for (int i = 1; i < vector.width; ++i) value = AddVectorOp(token, result, {value, component(vector, i)});
  return value;
}

Operand CodeGenerator::AddNoiseOp(const Operand& result, const Operand& value) {
  return AddVectorOp(ilOpcodeToken(IL_NOISE, value.width - 1u), result, {value});
}

Operand CodeGenerator::TraverseUnaryNode(TIntermUnary* node) {
  const TOperator op = node->getOp();
  if (op == EOpPostIncrement || op == EOpPostDecrement || op == EOpPreIncrement || op == EOpPreDecrement)
    return increment(node, true);

  const Operand value = Value(node->getOperand());
  if (op == EOpNegative) {
    Operand negated = value;
    negated.negate = !negated.negate;
    return negated;
  }
  // Truth is 1.0 and numbers are floats of any type, so these change nothing.
  if (op == EOpConvBoolToFloat || op == EOpConvIntToFloat || op == EOpConvBoolToInt) return value;

  const Operand result = GetNewTemp(node);
  if (const ScalarFunction* f = find(vectorFunctions, op)) return AddVectorOp(f->token, result, {value});
  if (const ScalarFunction* f = find(scalarFunctions, op)) return AddScalarOp(f->token, result, {value});
  if (const ScalarFunction* f = find(angleFunctions, op)) {
    AddVectorOp(IL_REDUCE, result, {value});
    return AddScalarOp(f->token, result, {result});
  }
  switch (op) {
    case EOpLogicalNot:
    case EOpVectorLogicalNot:
      return AddVectorOp(IL_SUB, result, {constantOperand(IL_1), value});
    case EOpConvIntToBool:
    case EOpConvFloatToBool:
      return compare(IL_NE, result, value, constantOperand(IL_0));
    case EOpConvFloatToInt:
      return AddVectorOp(IL_TRUNC, result, {value});
    case EOpRadians:
      return AddVectorOp(IL_MUL, result, {value, GetConstOperand(0.017453292f)});
    case EOpDegrees:
      return AddVectorOp(IL_MUL, result, {value, GetConstOperand(57.29578f)});
    case EOpAtan:
      return AddAtanOp(result, value);
    case EOpLength:
      return AddVectorOp(IL_LEN, result, {ZeroUnusedCmp(value)});
    case EOpNormalize: {
      if (value.width == 1) return AddVectorOp(IL_SGN, result, {value});
      const std::uint32_t fourComponents = value.width == 4 ? 4 : 0;
      return AddVectorOp(ilOpcodeToken(IL_NRM, zeroIsLarge | fourComponents), result, {ZeroUnusedCmp(value)});
    }
    case EOpAny: {
      Operand sum = result;
      sum.saturate = true;
      AddVectorOp(IL_DP4, sum, {ZeroUnusedCmp(value), value});
      return result;
    }
    case EOpAll:
      return AddComponentWiseVectorOp(IL_MUL, result, value);
    case EOpNoise:
      return AddNoiseOp(result, value);
    default:
      internalError("unexpected operator");
      return result;
  }
}

}  // namespace glsl
