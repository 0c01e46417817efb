// In the checked build validation itself is checked: a draw's state is marked as a whole and validated again, which must
// change nothing. What does change is kept up to date by hand, and a setter has forgotten it.
#pragma once

#include "client/core/forward.h"
#include "client/core/self_check.h"

void validateAgain(ContextRecord* ctx, GLenum mode);

// After the validation of a draw; looks at one in eight.
inline void checkValidation(ContextRecord* ctx, GLenum mode) {
  if constexpr (selfChecks) validateAgain(ctx, mode);
}
