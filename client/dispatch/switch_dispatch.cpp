// Which table is in effect.
#include "client/core/context.h"
#include "client/core/current_context.h"
#include "client/entry/gl_library.h"

extern "C" {

void __glSetCurrentDispatch(ContextRecord* ctx, const DispatchTable* table) {
  ctx->dispatch.currentDispatch = const_cast<DispatchTable*>(table);
  tnxX11UpdateDispatcher(table);
}

DispatchTable* __glGetCurrentDispatch() { return currentContext()->dispatch.currentDispatch; }

void __glCoreNopDispatch() {
  currentContext()->dispatch.currentDispatch = const_cast<DispatchTable*>(&__glNopDispatchState);
}

}  // extern "C"
