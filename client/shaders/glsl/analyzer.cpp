/*
 * Examines the syntax tree to tell whether a function returns early, whether a loop can be
 * unrolled and whether an expression has effects. Most checks walk the tree through anyChild,
 * which stops at the first match. For a loop, the counter's start, limit and step must be integer
 * constants, the passes are counted by running the counter, and then the body is measured and
 * searched for anything that upsets the count. LoopCanBeUnrolled sets the loop variable that
 * isCounter and preservesCounter rely on, so it must come first. A nested loop is measured with an
 * analyzer of its own, which leaves the outer loop's state alone.
 */
#include "client/shaders/glsl/analyzer.h"

#include <algorithm>
#include <limits>

using namespace glslang;

namespace glsl {

namespace {

// Does `test` hold for any child of the node?
template <class Test>
bool anyChild(TIntermNode* node, const Test& test) {
  // Optional children, such as a missing `else` block or loop test, are null and are skipped, so a
  // test never receives null.
  const auto holds = [&](TIntermNode* child) { return child && test(child); };
  if (TIntermBinary* binary = node->getAsBinaryNode()) return holds(binary->getLeft()) || holds(binary->getRight());
  if (TIntermUnary* unary = node->getAsUnaryNode()) return holds(unary->getOperand());
  if (TIntermAggregate* aggregate = node->getAsAggregate()) return std::ranges::any_of(aggregate->getSequence(), holds);
  if (TIntermSelection* selection = node->getAsSelectionNode())
    return holds(selection->getCondition()) || holds(selection->getTrueBlock()) || holds(selection->getFalseBlock());
  if (TIntermLoop* loop = node->getAsLoopNode())
    return holds(loop->getTest()) || holds(loop->getTerminal()) || holds(loop->getBody());
  // Symbols and constants have no children and end here with false, as does a `return` without a
  // value.
  TIntermBranch* const branch = node->getAsBranchNode();
  return branch && holds(branch->getExpression());
}

// The expression that an assignment, increment or decrement writes to, or null if the node itself
// writes nothing. Writes deeper in the tree are not looked for, so callers walk the children
// themselves.
TIntermTyped* written(TIntermNode* node) {
  TIntermOperator* const op = node->getAsOperator();
  if (!op || !op->modifiesState()) return nullptr;
  TIntermBinary* const binary = node->getAsBinaryNode();
  return binary ? binary->getLeft() : node->getAsUnaryNode()->getOperand();
}

bool isCall(TIntermNode* node) {
  TIntermAggregate* const aggregate = node->getAsAggregate();
  return aggregate && aggregate->getOp() == EOpFunctionCall;
}

// Accepts null. `value` is set only when the result is true, and only signed scalar constants
// count.
bool integerConstant(TIntermNode* node, std::int32_t& value) {
  TIntermConstantUnion* const constant = node ? node->getAsConstantUnion() : nullptr;
  if (!constant || constant->getBasicType() != EbtInt || !constant->isScalar()) return false;
  value = constant->getConstArray()[0].getIConst();
  return true;
}

// The assignment that initialises a `for` loop's counter, from the statement before the loop. Null: it does anything
// else.
TIntermBinary* initializer(TIntermNode* before) {
  // A declaration can wrap its assignment in lists of one statement. `int i = 0` is unwrapped to
  // the assignment, while `int i = 0, j = 5` is a list of two and gives null.
  while (TIntermAggregate* sequence = before ? before->getAsAggregate() : nullptr) {
    if (sequence->getOp() != EOpSequence || sequence->getSequence().size() != 1) return nullptr;
    before = sequence->getSequence()[0];
  }
  TIntermBinary* const assignment = before ? before->getAsBinaryNode() : nullptr;
  return assignment && assignment->getOp() == EOpAssign ? assignment : nullptr;
}

constexpr double endless = std::numeric_limits<double>::infinity();

// Estimated number of instructions of a statement with its loops unrolled. `endless`: a loop cannot be unrolled.
double unrolledSize(TIntermNode* node, TIntermNode* before) {
  // An operator node counts as one instruction, a symbol or constant as none. `x = a * b + c` has
  // an assignment, an addition and a multiplication, so it counts 3.
  double size = node->getAsOperator() != nullptr;
  if (TIntermLoop* loop = node->getAsLoopNode()) {
    int start, count, step;
    TZOXAnalyzer inner;
    return inner.LoopCanBeUnrolled(before, loop, &start, &count, &step) ? inner.unrolledLoopSize() : endless;
  }
  TIntermNode* last = nullptr;
  // Uses anyChild only to visit the children. Each is given its predecessor, where a nested loop
  // has its initializer, and the visit ends once the sum is infinite.
  anyChild(node, [&](TIntermNode* child) {
    size += unrolledSize(child, last);
    last = child;
    return size == endless;
  });
  return size;
}

// ---- Counting -------------------------------------------------------------------------------------------------------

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

// Applies the loop's step expression to the counter.
void EvaluateTerminal(std::int64_t& value, TOperator op, std::int32_t step) {
  // The counter has 64 bits here, so a step beyond the range of a 32-bit integer does not
  // overflow.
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

// Computes start, step and number of iterations. True: too many iterations to unroll.
bool EvalulateLoopValues(TOperator comparison, TOperator terminal, std::int32_t start, std::int32_t limit,
                         std::int32_t step, int* startOut, int* countOut, int* stepOut) {
  constexpr int maxPasses = 1024;
  std::int64_t value = start;
  // One step from the start gives the signed step, so `i -= 2` yields -2.
  EvaluateTerminal(value, terminal, step);
  *stepOut = static_cast<int>(value - start);
  *startOut = start;
  value = start;
  // Runs the counter instead of dividing, which covers every comparison alike. From 0 with `i <
  // 10` and `i += 3` it takes 0, 3, 6 and 9, so the count is 4. A loop such as `i != 5` with steps
  // of 2 ends at the limit of 1024 passes, and exactly 1024 passes are still accepted.
  for (*countOut = 0; EvaluateCompare(value, comparison, limit); ++*countOut) {
    if (*countOut == maxPasses) return true;
    EvaluateTerminal(value, terminal, step);
  }
  return false;
}

// The comparison with its sides exchanged: `10 > i` becomes `i < 10`. Equality and inequality stay
// the same.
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

// Every function call counts as an effect, whatever the function does.
bool HasEffects(TIntermNode* expression) {
  return written(expression) || isCall(expression) || anyChild(expression, HasEffects);
}

// Takes the first component of a constant and truncates fractions, so 2.9 gives 2. A node that is
// not a constant gives 0, which the result alone cannot tell from a constant 0.
int indexOf(TIntermNode* node) {
  TIntermConstantUnion* const constant = node->getAsConstantUnion();
  if (!constant) return 0;
  const TConstUnion& value = constant->getConstArray()[0];
  return value.getType() == EbtInt      ? value.getIConst()
         : value.getType() == EbtBool   ? value.getBConst()
         : value.getType() == EbtDouble ? static_cast<int>(value.getDConst())  // also used for floats
                                        : 0;
}

TIntermSymbol* loopCounter(TIntermNode* before) {
  TIntermBinary* const assignment = initializer(before);
  return assignment ? assignment->getLeft()->getAsSymbolNode() : nullptr;
}

// ---- Returns --------------------------------------------------------------------------------------------------------

// `isLast`: nothing of the function follows the node.
void TZOXAnalyzer::findReturns(TIntermNode* node, bool isLast) {
  if (!node || earlyReturn) return;
  if (TIntermBranch* branch = node->getAsBranchNode()) {
    // Only a `return` counts; `break`, `continue` and `discard` do not.
    earlyReturn = branch->getFlowOp() == EOpReturn && !isLast;
  } else if (TIntermAggregate* aggregate = node->getAsAggregate()) {
    const TIntermSequence& children = aggregate->getSequence();
    // Only the last child can be last in the function. In `if (a) return x; return y;` the first
    // return is early, but with `else return y;` neither is.
    for (std::size_t i = 0; i < children.size(); ++i) findReturns(children[i], isLast && i + 1 == children.size());
  } else if (TIntermSelection* selection = node->getAsSelectionNode()) {
    findReturns(selection->getTrueBlock(), isLast);
    findReturns(selection->getFalseBlock(), isLast);
  } else if (TIntermLoop* loop = node->getAsLoopNode()) {
    // Another pass can follow a return in a loop, even when the loop is the function's last
    // statement.
    findReturns(loop->getBody(), false);
  }
}

bool TZOXAnalyzer::FunctionHasEarlyReturn(TIntermAggregate* function) {
  earlyReturn = false;
  findReturns(function, true);
  return earlyReturn;
}

// ---- Loops ----------------------------------------------------------------------------------------------------------

bool TZOXAnalyzer::isCounter(TIntermNode* node) const {
  TIntermSymbol* const symbol = node ? node->getAsSymbolNode() : nullptr;
  return symbol && symbol->getId() == loopVariable;
}

bool TZOXAnalyzer::preservesCounter(TIntermNode* node) const {
  // A branch of any kind could end a pass or the loop early, and the computed count would no
  // longer hold. This includes a `break` that belongs to a nested loop.
  if (node->getAsBranchNode() || isCounter(written(node))) return false;
  if (isCall(node)) {
    // The called function could write a global counter, and its body is not searched here.
    if (loopVariableIsGlobal) return false;
    TIntermAggregate* const call = node->getAsAggregate();
    for (std::size_t i = 0; i < call->getSequence().size(); ++i) {
      const TStorageQualifier qualifier = call->getQualifierList()[i];
      if (isCounter(call->getSequence()[i]) && (qualifier == EvqOut || qualifier == EvqInOut)) return false;
    }
  }
  return !anyChild(node, [&](TIntermNode* child) { return !preservesCounter(child); });
}

bool TZOXAnalyzer::LoopCanBeUnrolled(TIntermNode* before, TIntermLoop* loop, int* start, int* count, int* step) {
  constexpr double maxUnrolled = 2048;
  TIntermSymbol* const counter = loopCounter(before);
  // A `do` loop tests after its first pass, so the count would not apply to it.
  TIntermBinary* const test = loop->testFirst() && loop->getTest() ? loop->getTest()->getAsBinaryNode() : nullptr;
  std::int32_t first, limit, by = 0;
  // A counter implies that initializer finds an assignment, so its result can be used here without
  // a check.
  if (!counter || !integerConstant(initializer(before)->getRight(), first) || !test || !isComparison(test->getOp()) ||
      !loop->getTerminal())
    return false;
  loopVariable = counter->getId();
  // Any storage other than a plain local variable is treated as global, which at worst refuses a
  // loop.
  loopVariableIsGlobal = counter->getQualifier().storage != EvqTemporary;

  const bool onTheLeft = isCounter(test->getLeft());
  if (!isCounter(onTheLeft ? test->getLeft() : test->getRight()) ||
      !integerConstant(onTheLeft ? test->getRight() : test->getLeft(), limit))
    return false;

  TIntermOperator* const terminal = loop->getTerminal()->getAsOperator();
  if (!terminal || !isCounter(written(terminal))) return false;
  // `i += 2` is accepted, but `i = i + 2` and `i *= 2` are not. Increments and decrements are
  // unary and leave `by` at 0, which they do not use.
  if (TIntermBinary* assignment = terminal->getAsBinaryNode())
    if ((terminal->getOp() != EOpAddAssign && terminal->getOp() != EOpSubAssign) ||
        !integerConstant(assignment->getRight(), by))
      return false;

  // Writes the three results before the body is checked, so the caller may use them only if the
  // method returns true.
  if (EvalulateLoopValues(onTheLeft ? test->getOp() : mirrored(test->getOp()), terminal->getOp(), first, limit, by,
                          start, count, step))
    return false;
  TIntermNode* const body = loop->getBody();
  // Without passes the size is 0 and the body is not measured, because 0 times infinity is not a
  // number and would fail the comparison below.
  loopSize = body && *count ? *count * unrolledSize(body, nullptr) : 0;
  // A body of size 20 fits with 100 passes, 2000 in all, but not with 103, which makes 2060. An
  // infinite size fails too.
  return loopSize <= maxUnrolled && (!body || preservesCounter(body));
}

}  // namespace glsl
