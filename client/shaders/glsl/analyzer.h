// Analyses the syntax tree before code is generated.
#pragma once

#include "client/shaders/glsl/front_end.h"

namespace glsl {

// Does the expression have side effects?
bool HasEffects(TIntermNode* expression);
int indexOf(TIntermNode* constant);

class TZOXAnalyzer {
 public:
  // Can other code of the function follow a return?
  bool FunctionHasEarlyReturn(glslang::TIntermAggregate* function);
  // Does the loop count an integer between constants, have no early exit, leave the counter unchanged in its body, and
  // stay small enough when unrolled? `before`: the statement before the loop.
  bool LoopCanBeUnrolled(TIntermNode* before, glslang::TIntermLoop* loop, int* start, int* count, int* step);
  double unrolledLoopSize() const { return loopSize; }  // estimated instructions, after LoopCanBeUnrolled

 private:
  void findReturns(TIntermNode* node, bool isLast);
  bool preservesCounter(TIntermNode* node) const;
  bool isCounter(TIntermNode* node) const;

  bool earlyReturn = false;
  long long loopVariable = 0;  // the front end's id
  bool loopVariableIsGlobal = false;
  double loopSize = 0;
};

// The variable that the statement initialises. Null: the statement does anything else.
glslang::TIntermSymbol* loopCounter(TIntermNode* before);

}  // namespace glsl
