// A look at the source before the front end sees it. The front end walks an expression by recursion and expands macros
// without a limit, so a source can be made that fills the stack or the memory before the first message.
#pragma once

#include <span>

#include "client/shaders/glsl/source_text.h"

namespace glsl {

// The number of the first line that is too much for the front end; 0 when there is none. Macros count with all that
// they may stand for.
int findTooComplex(std::span<const SourceToken> tokens);

// The first #elif, #else or #endif that belongs to no #if. The front end does not count them, and reads in front of its
// list of open conditions.
SourceFault findStrayCondition(std::span<const SourceToken> tokens);

}  // namespace glsl
