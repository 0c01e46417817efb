// Checks the source before it is parsed. The front end recurses into expressions and expands macros without a limit, so
// a malicious source could exhaust the stack or the memory before the first message.
#pragma once

#include <span>

#include "client/shaders/glsl/source_text.h"

namespace glsl {

// Returns the first line that makes the source too complex for the front end; 0: none. Macros count with their full
// expansion.
int findTooComplex(std::span<const SourceToken> tokens);

// Finds the first #elif, #else or #endif without an #if. The front end does not check for them, and would read before
// the start of its list of open conditions.
SourceFault findStrayCondition(std::span<const SourceToken> tokens);

}  // namespace glsl
