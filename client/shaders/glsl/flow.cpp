// Control flow: selections, branches and loops.
#include <utility>

#include "client/shaders/glsl/analyzer.h"
#include "client/shaders/glsl/compiler.h"

using namespace glslang;

namespace glsl {

void TZOXCompiler::TraverseSelectionNode(TIntermSelection* node) {
  TIntermNode* const blocks[] = {node->getTrueBlock(), node->getFalseBlock()};
  const bool hasValue = node->getBasicType() != EbtVoid;
  if (TIntermConstantUnion* known = node->getCondition()->getAsConstantUnion()) {
    TIntermNode* const taken = blocks[!known->getConstArray()[0].getBConst()];
    return hasValue ? TraverseValue(taken) : TraverseStatement(taken);
  }
  TraverseValue(node->getCondition());
  // Without side effects both values are computed, because the chip has no branches.
  if (hasValue && !HasEffects(blocks[0]) && !HasEffects(blocks[1])) {
    const Operand condition = pop();
    TraverseValue(blocks[1]);
    TraverseValue(blocks[0]);
    push(condition);
    push(nodeTemp(node));
    return AddSelectOp(IL_GT, 0);
  }

  const Operand result = hasValue ? nodeTemp(node) : Operand{};
  const auto block = [&](TIntermNode* statement) {
    if (!hasValue) return TraverseStatement(statement);
    TraverseValue(statement);
    push(result);
    AddVectorOp(IL_MOV, 2);
    pop();
  };
  if (hasValue) KeepValues(1);
  AddIfConditionOp(IL_GT, SWIZ_ZERO);
  block(blocks[0]);
  if (blocks[1]) {
    flow(IL_ELSE);
    block(blocks[1]);
  }
  flow(IL_ENDIF);
  if (hasValue) push(result);
}

// ---- Returns --------------------------------------------------------------------------------------------------------

void TZOXCompiler::addReturnFlagTest(ILRelation relation) {
  push(currentFunction->returnFlag);
  AddIfConditionOp(relation, SWIZ_ZERO);
}

// After a return, a function must not change anything that is visible outside. If the top operand, which is about to be
// written, is visible, this opens a block that tests the return flag, and returns true. Elements with a run-time index
// count as visible: calls are skipped after a return, so the index can be undefined and beyond the array.
bool TZOXCompiler::AddEarlyReturnIf() {
  const Operand& target = top();
  const bool isSeen =
      target.symbol && (target.symbol->GetIsOutOrInOut() || target.symbol->isGlobal() || target.relativeAddress);
  if (!currentFunction->returned || !isSeen) return false;
  addReturnFlagTest(IL_LE);
  return true;
}

void TZOXCompiler::TraverseBranchNode(TIntermBranch* node) {
  ZOXFunction& function = *currentFunction;
  const Operand one = constantOperand(SWIZ_ONE);
  switch (node->getFlowOp()) {
    case EOpKill:
      if (!function.killRegister)
        function.killRegister =
            function.globals.emplace_back(newSymbol(FREQ_VARIABLE, {}, GetFreeGlobalTemp({}), killRegisterName));
      vectorOp(IL_MOV, operandOn(function.killRegister), {negated(one)});
      return;
    case EOpReturn: {
      const bool guarded = function.returned;
      if (guarded) addReturnFlagTest(IL_LE);
      if (TIntermTyped* value = node->getExpression()) {
        TraverseValue(value);
        function.argumentRegisters = 0;
        push(operandOn(GetArgTemp(GetTypeFromNode(value))));
        AddVectorOp(IL_MOV, 2);
        pop();
      }
      if (function.hasEarlyReturn) {
        vectorOp(IL_MOV, function.returnFlag, {one});
        if (currentLoop) flow(IL_BREAK);
        function.returned = true;
      }
      if (guarded) AddEarlyReturnEndIf();
      return;
    }
    case EOpBreak:
      return flow(IL_BREAK);
    case EOpContinue:
      if (currentLoop)
        currentLoop->testFirst() ? TraverseStatement(currentLoop->getTerminal()) : endDoWhile(currentLoop);
      return flow(IL_CONTINUE);
    default:
      internalError("unexpected operator");
  }
}

// ---- Loops ----------------------------------------------------------------------------------------------------------

void TZOXCompiler::endDoWhile(TIntermLoop* node) {
  TraverseValue(node->getTest());
  AddIfConditionOp(IL_EQ, SWIZ_ZERO);
  flow(IL_BREAK);
  flow(IL_ENDIF);
}

void TZOXCompiler::TraverseLoopNode(TIntermLoop* node) {
  if (compilerOptions.unrollLoops && unroll(node, std::exchange(loopInitializer, nullptr))) return;
  hasLoop = true;
  // After a return, writes that could end the loop are skipped, so the whole loop must be skipped.
  const bool guarded = currentFunction->returned;
  if (guarded) addReturnFlagTest(IL_LE);
  flow(IL_LOOP);
  flow(ilRegister(IL_REG_INT, 0));  // all loops use the same constant, which the linker defines
  TIntermLoop* const outer = std::exchange(currentLoop, node);
  const bool tested = node->testFirst() && node->getTest();
  if (tested) {
    TraverseValue(node->getTest());
    AddIfConditionOp(IL_GT, SWIZ_ZERO);
  }
  TraverseStatement(node->getBody());
  node->testFirst() ? TraverseStatement(node->getTerminal()) : endDoWhile(node);
  if (tested) {
    flow(IL_ELSE);
    flow(IL_BREAK);
    flow(IL_ENDIF);
  }
  flow(IL_ENDLOOP);
  if (guarded) AddEarlyReturnEndIf();
  currentLoop = outer;
  // The break after a return leaves only the innermost loop, so the outer one must be left as well.
  if (!outer || !currentFunction->returned) return;
  addReturnFlagTest(IL_GT);
  flow(IL_BREAK);
  flow(IL_ENDIF);
}

// Repeats the body for each iteration. The counter is a constant where it is an array index, else a variable.
bool TZOXCompiler::unroll(TIntermLoop* node, TIntermNode* before) {
  int start, count, step;
  if (!TZOXAnalyzer().LoopCanBeUnrolled(before, node, &start, &count, &step)) return false;
  TIntermSymbol* const counter = loopCounter(before);
  unrolledLoops.push_back({counter->getId(), start});
  for (int pass = 0; pass < count && !stopped; ++pass) {
    TraverseStatement(node->getBody());
    int& index = unrolledLoops.back().index;
    index += step;
    push(operandOn(AddFloatConstantDef({static_cast<float>(index)})));
    TraverseSymbolNode(counter);
    AddVectorOp(IL_MOV, 2);
    pop();
  }
  unrolledLoops.pop_back();
  return true;
}

}  // namespace glsl
