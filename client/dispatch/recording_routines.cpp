#include "client/dispatch/recording_routines.h"

bool notifyRecording(ContextRecord* ctx, RecordingRule rule) {
  if (!rule.insideBeginEnd && ctx->dirty.inBeginEnd) {
    __glSetError(GL_INVALID_OPERATION);
    return false;
  }
  if (rule.leave && ctx->chip.uncompleteTIMMOBuffer) ctx->chip.uncompleteTIMMOBuffer(ctx, rule.leave);
  return true;
}

// The recording has its own routines for these.
#define ROUTINE_OUT_OWN(result, name, parameters, arguments, record)
#define ROUTINE(result, name, parameters, arguments, record)                                            \
  result __glim_##name##InsertTIMMO parameters{                                                         \
      GL_RUN_UNRECORDED(result, name, arguments, record)} result __glim_##name##CompareTIMMO parameters \
      __attribute__((alias("__glim_" #name "InsertTIMMO")));
#define ROUTINE_OUT_END ROUTINE
#define ROUTINE_IN_END ROUTINE
#define ROUTINE_OUT_KEEP ROUTINE
#define ROUTINE_IN_KEEP ROUTINE
#define ROUTINE_OUT_PLAIN ROUTINE

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct, ...) \
  ROUTINE_##record(result, name, parameters, arguments, record)
#include "client/core/gl_entries.def"
#undef GL_ENTRY

constinit const DispatchTable __glInsertStateTIMMO = {
    glFixedEntryCount,
#define GL_ENTRY(slot, name, ...) __glim_##name##InsertTIMMO,
#include "client/core/gl_entries.def"
#undef GL_ENTRY
};

constinit const DispatchTable __glCompareStateTIMMO = {
    glFixedEntryCount,
#define GL_ENTRY(slot, name, ...) __glim_##name##CompareTIMMO,
#include "client/core/gl_entries.def"
#undef GL_ENTRY
};
}

// Each context has its own tables, to which it writes the routines for its vertex format: other threads may be
// recording too.
static DispatchTable* prepared(DispatchTable* own, const DispatchTable& model) {
  if (!own->header) *own = model;
  return own;
}

DispatchTable* recordingTable(ContextRecord* ctx) {
  return prepared(&ctx->dispatch.insertDispatch, __glInsertStateTIMMO);
}

DispatchTable* replayTable(ContextRecord* ctx) {
  return prepared(&ctx->dispatch.compareDispatch, __glCompareStateTIMMO);
}
