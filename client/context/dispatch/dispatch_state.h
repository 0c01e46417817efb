// The dispatch tables of one context.
#pragma once

#include "client/context/dispatch/dispatch_table.h"

struct ContextRecord;

// The pickers write the routines that suit the present state into `immediateDispatch`, so that no call has to ask.
struct DispatchState {
  DispatchTable* currentDispatch;     // in effect; null until the first make-current
  DispatchTable* baseDispatch;        // in effect while no list is compiled and no frame is recorded
  DispatchTable immediateDispatch;    // this context's copy of __glImmedState
  DispatchTable listCompileDispatch;  // this context's copy of __glListCompState
  DispatchTable insertDispatch;       // these two through recordingTable and replayTable
  DispatchTable compareDispatch;
};

extern "C" {
// Makes `table` the one in effect, in the context and in the GL library. Also right when it is in effect already: the
// library takes it again after a slot was rewritten.
void __glSetCurrentDispatch(ContextRecord* ctx, const DispatchTable* table);

// The table in effect in the calling thread.
DispatchTable* __glGetCurrentDispatch();

// From now on the current context answers the driver's own entry points with nothing. The GL library is not told.
void __glCoreNopDispatch();

// A context without a chip. Null when there is no memory for it.
ContextRecord* __glCoreCreateContext(const struct ContextImports* imports, const struct GLModes* modes);
int __glCoreDestroyContext(ContextRecord* ctx);

// For a GL function without an implementation.
void __glim_UnimplementedExtension();

// This context's own tables for recording a frame and for replaying it; made on first use.
DispatchTable* recordingTable(ContextRecord* ctx);
DispatchTable* replayTable(ContextRecord* ctx);
}
