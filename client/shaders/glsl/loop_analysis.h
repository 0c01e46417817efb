// Questions about the tree that must be answered before code is generated.
#pragma once

#include "client/shaders/glsl/front_end.h"

namespace glsl {

// Whether anything of a function can follow a return.
bool FunctionHasEarlyReturn(TIntermNode* body);

struct UnrollableLoop {
  glslang::TIntermSymbol* counter;
  std::int32_t start, count, step;
};
// A loop that counts an integer from a constant to a constant, that nothing leaves early, and whose body leaves the
// counter alone. `before` is the
// statement in front of the loop.
bool LoopCanBeUnrolled(TIntermNode* before, glslang::TIntermLoop* loop, UnrollableLoop& result);

}  // namespace glsl
