// While a frame is recorded or replayed (TIMMO), most GL calls are not part of the recording. Each of these has a
// routine that notifies the recording and then executes the call.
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

// How a call affects the recording, from its row in gl_entries.def.
struct RecordingRule {
  bool insideBeginEnd;  // GL allows the call there
  int leave;            // 0: not notified, 1: the recording ends, 2: it begins a new group
};
constexpr RecordingRule OUT_END = {false, 1}, IN_END = {true, 1}, OUT_KEEP = {false, 2}, IN_KEEP = {true, 2},
                        OUT_PLAIN = {false, 0}, OUT_OWN = OUT_END;

// Notifies the recording. False: the call is an error between glBegin and glEnd.
bool notifyRecording(ContextRecord* ctx, RecordingRule rule);

template <class Result>
Result nothing() {
  return Result();
}

#define GL_RUN_UNRECORDED(result, name, arguments, record)     \
  ContextRecord* ctx = currentContext();                       \
  if (!notifyRecording(ctx, record)) return nothing<result>(); \
  return ctx->dispatch.immediateDispatch.name arguments;
