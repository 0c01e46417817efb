/*
 * Generates code for expressions with two operands, on the compiler's operand stack. Traversing a
 * subtree leaves its operand on top, and the instruction helpers take the destination from the top
 * with the first source right below it. Much of the work is therefore bringing operands into that
 * order. TraverseBinaryNode picks the path: selections refine an operand, assignments write to an
 * existing one, and other operators put their result in a temporary of the node.
 */
#include "client/shaders/glsl/analyzer.h"
#include "client/shaders/glsl/compiler.h"

using namespace glslang;

namespace glsl {

namespace {

// The operators through which addOperator descends. combineValues must handle each of them,
// because the nodes of a chain go straight to it.
bool isArithmetic(TOperator op) {
  return op == EOpAdd || op == EOpSub || op == EOpMul || op == EOpDiv || op == EOpVectorTimesScalar ||
         op == EOpMatrixTimesScalar || op == EOpMatrixTimesMatrix || op == EOpVectorTimesMatrix ||
         op == EOpMatrixTimesVector;
}

}  // namespace

void TZOXCompiler::TraverseBinaryNode(TIntermBinary* node) {
  switch (node->getOp()) {
    case EOpIndexDirect:
      TraverseNode(node->getLeft());
      return indexDirect(indexOf(node->getRight()));
    case EOpIndexIndirect:
      return indexIndirect(node);
    case EOpIndexDirectStruct:
      TraverseNode(node->getLeft());
      // Replaces the operand of the structure by that of its member, so the stack keeps its
      // height.
      top() = member(top(), static_cast<std::size_t>(indexOf(node->getRight())));
      return;
    case EOpVectorSwizzle:
      return swizzle(node);
    case EOpLogicalAnd:
    case EOpLogicalOr:
      return addLogical(node);
    case EOpAssign:
      // The value comes first and the target second, which leaves the target on top as the
      // destination of the move.
      TraverseValue(node->getRight());
      TraverseNode(node->getLeft());
      if (currentFunction == &globalScope && top().symbol) initialize(*top().symbol, node->getRight());
      return AddVectorOp(IL_MOV, 2);
    case EOpAddAssign:
    case EOpSubAssign:
    case EOpMulAssign:
    case EOpDivAssign:
    case EOpVectorTimesScalarAssign:
    case EOpMatrixTimesScalarAssign:
    case EOpVectorTimesMatrixAssign:
    case EOpMatrixTimesMatrixAssign:
      return assignOperator(node);
    default:
      return addOperator(node);
  }
}

// The tree of a + b + c ... is as deep as the expression is long, so its left branches are traversed without recursion.
void TZOXCompiler::addOperator(TIntermBinary* node) {
  // For a + b + c the chain holds the whole sum, then a + b. The loop below starts at the back: a,
  // b, combine, c, combine. The left result stays on the stack between rounds.
  std::vector<TIntermBinary*> chain = {node};
  while (TIntermBinary* inner = chain.back()->getLeft()->getAsBinaryNode()) {
    if (!isArithmetic(inner->getOp())) break;
    chain.push_back(inner);
  }
  TraverseValue(chain.back()->getLeft());
  for (; !chain.empty(); chain.pop_back()) {
    TraverseValue(chain.back()->getRight());
    combineValues(chain.back());
  }
}

// Operand stack: left, right.
void TZOXCompiler::combineValues(TIntermBinary* node) {
  const TOperator op = node->getOp();
  // Both products of a vector and a matrix need the matrix above the vector. Here it already is;
  // for a matrix times a vector, the swap below brings it there.
  if (op == EOpVectorTimesMatrix) {
    push(nodeTemp(node));
    return AddMatrixOp();
  }
  // Puts the left operand on top, as the first source. Subtraction, division and the ordered
  // comparisons depend on it.
  StackSwap();
  const auto emit = [&](std::uint32_t opcode) {
    push(nodeTemp(node));
    AddVectorOp(opcode, 3);
  };
  switch (op) {
    case EOpAdd:
      return emit(IL_ADD);
    case EOpSub:
      return emit(IL_SUB);
    case EOpMul:
    case EOpVectorTimesScalar:
    case EOpMatrixTimesScalar:
      return emit(IL_MUL);
    case EOpDiv:
      return node->getBasicType() == EbtInt ? divideIntegers(node) : emit(IL_DIV);
    case EOpEqual:
      return AddCompareOp(IL_EQ, true, IL_MUL);
    case EOpNotEqual:
      return AddCompareOp(IL_NE, true, IL_ADD);
    case EOpLessThan:
      return AddCompareOp(IL_LT, false, IL_MUL);
    case EOpGreaterThan:
      return AddCompareOp(IL_GT, false, IL_MUL);
    case EOpLessThanEqual:
      return AddCompareOp(IL_LE, false, IL_MUL);
    case EOpGreaterThanEqual:
      return AddCompareOp(IL_GE, false, IL_MUL);
    case EOpLogicalXor:
      // Booleans are 0 or 1, so exclusive or is the same as being different.
      return AddCompareOp(IL_NE, false, IL_MUL);
    case EOpMatrixTimesVector:
      push(nodeTemp(node));
      return AddReverseMatrixOp();
    case EOpMatrixTimesMatrix:
      push(nodeTemp(node));
      return AddMatrixTimesMatrixOp();
    default:
      // Two operands are replaced by one, as in the other cases, so the stack stays balanced for
      // the code that follows.
      internalError("unexpected operator");
      pop();
      top() = nodeTemp(node);
  }
}

// Moves the dividend 0.5 away from zero, so that rounding errors cannot reduce an exact quotient. Operand stack: right,
// left.
void TZOXCompiler::divideIntegers(const TIntermTyped* node) {
  const Operand left = pop(), right = pop(), quotient = nodeTemp(node);
  // 6 / 3 becomes 6.5 / 3 = 2.17, truncated to 2, and -6 / 3 becomes -6.5 / 3, truncated to -2. 5
  // / 3 becomes 5.5 / 3 = 1.83 and still gives 1. The sign of 0 is 0, so a dividend of 0 is not
  // moved.
  vectorOp(IL_SGN, quotient, {left});
  vectorOp(IL_MAD, quotient, {quotient, GetConstOperand(4), left});
  vectorOp(IL_DIV, quotient, {quotient, right});
  push(vectorOp(IL_TRUNC, quotient, {quotient}));
}

// The target is traversed once and used both as a source and as the destination, so side effects
// in its index happen once.
void TZOXCompiler::assignOperator(TIntermBinary* node) {
  TraverseValue(node->getRight());
  TraverseNode(node->getLeft());
  const Operand target = pop();
  // The right operand can be a part of the target, so it is copied first.
  if (top().symbol && top().symbol->isVariable()) top() = kept(top());
  // The stack is now right, left: the order that divideIntegers and the matrix product expect.
  push(ReadOperand(target));
  const auto assign = [&](std::uint32_t opcode, int count) {
    push(target);
    AddVectorOp(opcode, count);
  };
  switch (node->getOp()) {
    case EOpAddAssign:
      return assign(IL_ADD, 3);
    case EOpSubAssign:
      return assign(IL_SUB, 3);
    case EOpDivAssign:
      if (node->getBasicType() != EbtInt) return assign(IL_DIV, 3);
      divideIntegers(node);
      break;
    // The matrix products and the integer division take several steps, so they work in a temporary
    // and the target keeps its old value until the final move.
    case EOpVectorTimesMatrixAssign:
      StackSwap();
      push(nodeTemp(node));
      AddMatrixOp();
      break;
    case EOpMatrixTimesMatrixAssign:
      push(nodeTemp(node));
      AddMatrixTimesMatrixOp();
      break;
    default:
      return assign(IL_MUL, 3);
  }
  assign(IL_MOV, 2);
}

// Without side effects the right operand is always evaluated, because the chip has no branches.
void TZOXCompiler::addLogical(TIntermBinary* node) {
  const bool isAnd = node->getOp() == EOpLogicalAnd;
  TraverseValue(node->getLeft());
  if (!HasEffects(node->getRight())) {
    // With booleans of 0 and 1, the product is "and" and the maximum is "or": 1 * 0 = 0, max(1, 0)
    // = 1.
    TraverseValue(node->getRight());
    push(nodeTemp(node));
    return AddVectorOp(isAnd ? IL_MUL : IL_MAX, 3);
  }
  // The result starts as the left value. The right operand replaces it only where it decides: for
  // "and" if the left is above 0, for "or" if it is not.
  const Operand result = nodeTemp(node);
  push(result);
  AddVectorOp(IL_MOV, 2);
  // Comes before the branch, so that anything it emits runs whichever way the condition goes.
  KeepValues();
  push(result);
  AddIfConditionOp(isAnd ? IL_GT : IL_LE, SWIZ_ZERO);
  TraverseValue(node->getRight());
  push(result);
  AddVectorOp(IL_MOV, 2);
  // The move inside the branch left the result on the stack a second time.
  pop();
  flow(IL_ENDIF);
}

}  // namespace glsl
