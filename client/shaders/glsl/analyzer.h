// Questions about the tree that must be answered before code is generated.
#pragma once

#include "client/shaders/glsl/front_end.h"

namespace glsl {

// Whether computing the expression changes anything but its value.
bool HasEffects(TIntermNode* expression);
int indexOf(TIntermNode* constant);

class TZOXAnalyzer {
 public:
  // Whether anything of a function can follow a return.
  bool FunctionHasEarlyReturn(glslang::TIntermAggregate* function);
  // A loop that counts an integer from a constant to a constant, that nothing leaves early, whose body leaves the
  // counter alone, and whose passes are not too much code. `before` is the statement in front of it.
  bool LoopCanBeUnrolled(TIntermNode* before, glslang::TIntermLoop* loop, int* start, int* count, int* step);
  double unrolledLoopSize() const { return loopSize; }  // in instructions, more or less, after that question

 private:
  void findReturns(TIntermNode* node, bool isLast);
  bool leavesCounterAlone(TIntermNode* node) const;
  bool isCounter(TIntermNode* node) const;

  bool earlyReturn = false;
  long long loopVariable = 0;  // the front end's id
  bool loopVariableIsGlobal = false;
  double loopSize = 0;
};

// The counter's symbol, when the statement does nothing but give it a value.
glslang::TIntermSymbol* loopCounter(TIntermNode* before);

}  // namespace glsl
