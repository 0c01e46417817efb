#include "client/context/entry/gl_library.h"

#include <cstdio>
#include <cstdlib>

#include "client/context/context.h"
#include "client/context/current_context.h"

constinit thread_local ContextRecord* contextOfThread = &tnxX11NoContext;

void setCurrentContext(ContextRecord* ctx) {
  contextOfThread = ctx;
  tnx_glapi.setContext(ctx);
}

extern "C" {

// The library's exported functions, until it passes a table.
constinit GlapiTable tnx_glapi = {0,
                                  _glapi_check_multithread,
                                  _glapi_set_context,
                                  _glapi_get_context,
                                  _glapi_set_dispatch,
                                  _glapi_get_dispatch_table_size,
                                  _glapi_add_entrypoint,
                                  _glapi_add_entrypoint2};

constinit ContextRecord tnxX11NoContext = {};

void __glapiInitialize(const GlapiTable* table) {
  if (table->version == glapiVersion) {
    tnx_glapi = *table;
    return;
  }
  if (std::getenv("LIBGL_DEBUG"))
    std::fputs("mirvo: libGL version does not match - OpenGL module is using glapi fallback\n", stderr);
  tnx_glapi.version = glapiVersion;
}

void tnxX11UpdateDispatcher(const DispatchTable* table) {
  tnx_glapi.checkMultithread();
  // The library only knows the slots, not the header before them.
  tnx_glapi.setDispatch(table ? const_cast<uintptr_t*>(&table->header + 1) : nullptr);
}

// Runs before main, so that even the earliest GL call has a dispatch table.
__attribute__((constructor)) static void prepareNoContext() {
  tnxX11NoContext.dispatch.currentDispatch = const_cast<DispatchTable*>(&__glNopDispatchState);
  tnxX11NoContext.dispatch.immediateDispatch = __glNopDispatchState;
}

}  // extern "C"
