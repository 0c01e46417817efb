// How every GL call that sets state begins.
#pragma once

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/context/state/errors.h"

// The calling thread's context, or null after GL_INVALID_OPERATION for a call between glBegin and glEnd.
inline ContextRecord* contextOutsideBegin() {
  ContextRecord* ctx = currentContext();
  if (!ctx->dirty.inBeginEnd) return ctx;
  __glSetError(GL_INVALID_OPERATION);
  return nullptr;
}
