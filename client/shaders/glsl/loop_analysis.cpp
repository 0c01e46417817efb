#include "client/shaders/glsl/loop_analysis.h"

using namespace glslang;

namespace glsl {

namespace {

// `isLast`: nothing of the function follows the node.
struct ReturnSearch {
  bool found = false, early = false;

  void walk(TIntermNode* node, bool isLast) {
    if (!node || early) return;
    if (TIntermBranch* branch = node->getAsBranchNode()) {
      if (branch->getFlowOp() == EOpReturn) found = true, early = !isLast;
    } else if (TIntermAggregate* aggregate = node->getAsAggregate()) {
      if (aggregate->getOp() != EOpSequence && aggregate->getOp() != EOpScope) return;
      const TIntermSequence& children = aggregate->getSequence();
      for (std::size_t i = 0; i < children.size(); ++i) walk(children[i], isLast && i + 1 == children.size());
    } else if (TIntermSelection* selection = node->getAsSelectionNode()) {
      walk(selection->getTrueBlock(), isLast);
      walk(selection->getFalseBlock(), isLast);
    } else if (TIntermLoop* loop = node->getAsLoopNode()) {
      walk(loop->getBody(), false);
    }
  }
};

bool writes(TOperator op) {
  switch (op) {
    case EOpAssign:
    case EOpAddAssign:
    case EOpSubAssign:
    case EOpMulAssign:
    case EOpDivAssign:
    case EOpPostIncrement:
    case EOpPostDecrement:
    case EOpPreIncrement:
    case EOpPreDecrement:
      return true;
    default:
      return false;
  }
}

struct BodySearch {
  long long counter;
  bool counterIsGlobal;

  bool isCounter(TIntermNode* node) const {
    TIntermSymbol* const symbol = node ? node->getAsSymbolNode() : nullptr;
    return symbol && symbol->getId() == counter;
  }

  bool leavesCounterAlone(TIntermNode* node) const {
    if (!node) return true;
    if (node->getAsBranchNode()) return false;
    if (TIntermLoop* loop = node->getAsLoopNode())
      return leavesCounterAlone(loop->getTest()) && leavesCounterAlone(loop->getTerminal()) &&
             leavesCounterAlone(loop->getBody());
    if (TIntermBinary* binary = node->getAsBinaryNode())
      return !(writes(binary->getOp()) && isCounter(binary->getLeft())) && leavesCounterAlone(binary->getLeft()) &&
             leavesCounterAlone(binary->getRight());
    if (TIntermUnary* unary = node->getAsUnaryNode())
      return !(writes(unary->getOp()) && isCounter(unary->getOperand())) && leavesCounterAlone(unary->getOperand());
    if (TIntermSelection* selection = node->getAsSelectionNode())
      return leavesCounterAlone(selection->getCondition()) && leavesCounterAlone(selection->getTrueBlock()) &&
             leavesCounterAlone(selection->getFalseBlock());
    TIntermAggregate* const aggregate = node->getAsAggregate();
    if (!aggregate) return true;
    const TIntermSequence& children = aggregate->getSequence();
    if (aggregate->getOp() == EOpFunctionCall) {
      if (counterIsGlobal) return false;
      for (std::size_t i = 0; i < children.size(); ++i) {
        const TStorageQualifier qualifier = aggregate->getQualifierList()[i];
        if (isCounter(children[i]) && (qualifier == EvqOut || qualifier == EvqInOut)) return false;
      }
    }
    for (TIntermNode* child : children)
      if (!leavesCounterAlone(child)) return false;
    return true;
  }
};

bool integerConstant(TIntermNode* node, std::int32_t& value) {
  TIntermConstantUnion* const constant = node ? node->getAsConstantUnion() : nullptr;
  if (!constant || constant->getBasicType() != EbtInt || !constant->isScalar()) return false;
  value = constant->getConstArray()[0].getIConst();
  return true;
}

// The statement in front of a `for` holds its assignment alone, or a declaration with nothing else.
TIntermBinary* initializer(TIntermNode* before) {
  while (TIntermAggregate* sequence = before ? before->getAsAggregate() : nullptr) {
    if (sequence->getOp() != EOpSequence || sequence->getSequence().size() != 1) return nullptr;
    before = sequence->getSequence()[0];
  }
  TIntermBinary* const assignment = before ? before->getAsBinaryNode() : nullptr;
  return assignment && assignment->getOp() == EOpAssign ? assignment : nullptr;
}

bool EvaluateCompare(std::int64_t value, TOperator op, std::int64_t limit) {
  switch (op) {
    case EOpEqual:
      return value == limit;
    case EOpNotEqual:
      return value != limit;
    case EOpLessThan:
      return value < limit;
    case EOpGreaterThan:
      return value > limit;
    case EOpLessThanEqual:
      return value <= limit;
    case EOpGreaterThanEqual:
      return value >= limit;
    default:
      return false;
  }
}

// What the loop's last expression does to the counter.
void EvaluateTerminal(std::int64_t& value, TOperator op, std::int32_t step) {
  switch (op) {
    case EOpPostIncrement:
    case EOpPreIncrement:
      ++value;
      break;
    case EOpPostDecrement:
    case EOpPreDecrement:
      --value;
      break;
    case EOpAddAssign:
      value += step;
      break;
    case EOpSubAssign:
      value -= step;
      break;
    default:
      break;
  }
}

// False: more passes than code should hold.
bool EvalulateLoopValues(TOperator comparison, TOperator terminal, std::int32_t limit, std::int32_t step,
                         UnrollableLoop& result) {
  constexpr std::int32_t maxPasses = 1024;
  std::int64_t value = result.start;
  EvaluateTerminal(value, terminal, step);
  result.step = static_cast<std::int32_t>(value - result.start);
  value = result.start;
  for (result.count = 0; EvaluateCompare(value, comparison, limit); ++result.count) {
    if (result.count == maxPasses) return false;
    EvaluateTerminal(value, terminal, step);
  }
  return true;
}

TOperator mirrored(TOperator op) {
  switch (op) {
    case EOpLessThan:
      return EOpGreaterThan;
    case EOpGreaterThan:
      return EOpLessThan;
    case EOpLessThanEqual:
      return EOpGreaterThanEqual;
    case EOpGreaterThanEqual:
      return EOpLessThanEqual;
    default:
      return op;
  }
}

bool isComparison(TOperator op) {
  return op == EOpEqual || op == EOpNotEqual || op == EOpLessThan || op == EOpGreaterThan || op == EOpLessThanEqual ||
         op == EOpGreaterThanEqual;
}

}  // namespace

bool FunctionHasEarlyReturn(TIntermNode* body) {
  ReturnSearch search;
  search.walk(body, true);
  return search.early;
}

bool LoopCanBeUnrolled(TIntermNode* before, TIntermLoop* loop, UnrollableLoop& result) {
  TIntermBinary* const start = initializer(before);
  TIntermBinary* const test = loop->testFirst() && loop->getTest() ? loop->getTest()->getAsBinaryNode() : nullptr;
  if (!start || !test || !loop->getTerminal() || !isComparison(test->getOp())) return false;
  result.counter = start->getLeft()->getAsSymbolNode();
  if (!result.counter || !integerConstant(start->getRight(), result.start)) return false;
  const BodySearch body = {result.counter->getId(), result.counter->getQualifier().storage != EvqTemporary};

  std::int32_t limit;
  TOperator comparison = test->getOp();
  if (body.isCounter(test->getLeft()) && integerConstant(test->getRight(), limit)) {
  } else if (body.isCounter(test->getRight()) && integerConstant(test->getLeft(), limit)) {
    comparison = mirrored(comparison);
  } else {
    return false;
  }

  TOperator terminal;
  std::int32_t step = 0;
  if (TIntermUnary* unary = loop->getTerminal()->getAsUnaryNode()) {
    terminal = unary->getOp();
    if (!body.isCounter(unary->getOperand()) || !writes(terminal)) return false;
  } else {
    TIntermBinary* const binary = loop->getTerminal()->getAsBinaryNode();
    if (!binary || !body.isCounter(binary->getLeft()) || !integerConstant(binary->getRight(), step)) return false;
    terminal = binary->getOp();
    if (terminal != EOpAddAssign && terminal != EOpSubAssign) return false;
  }
  return body.leavesCounterAlone(loop->getBody()) && EvalulateLoopValues(comparison, terminal, limit, step, result);
}

}  // namespace glsl
