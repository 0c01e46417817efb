// While a frame's geometry is recorded or replayed, most GL calls are none of the recording's business. Each such call
// has a routine that tells the recording, then runs the call as ever.
#pragma once

#include "client/context/context.h"
#include "client/context/current_context.h"
#include "client/core/gl_zox.h"

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, ...) \
  result __glim_##name##InsertTIMMO parameters;       \
  result __glim_##name##CompareTIMMO parameters;
#include "client/core/gl_entries.def"
#undef GL_ENTRY
}

// What the list says of a call, and the way in which the recording is told of it.
struct RecordingRule {
  bool insideBeginEnd;  // GL allows the call there
  int leave;            // 0: the recording is not told, 1: it is left, 2: it begins a new group
};
constexpr RecordingRule OUT_END = {false, 1}, IN_END = {true, 1}, OUT_KEEP = {false, 2}, IN_KEEP = {true, 2},
                        OUT_PLAIN = {false, 0}, OUT_OWN = OUT_END;

// False when the call is an error at this place.
bool stepAside(ContextRecord* ctx, RecordingRule rule);

template <class Result>
Result nothing() {
  return Result();
}

#define GL_RUN_UNRECORDED(result, name, arguments, record) \
  ContextRecord* ctx = currentContext();                   \
  if (!stepAside(ctx, record)) return nothing<result>();   \
  return ctx->dispatch.immediateDispatch.name arguments;
