// The context of the calling thread, as every entry point finds it.
#pragma once

#include "abi/glapi.h"

struct ContextRecord;

extern "C" {
extern GlapiTable tnx_glapi;           // the GL library's services
extern ContextRecord tnxX11NoContext;  // stands in while no context is current: every GL call through it does nothing
}

// Never null: a thread that never had a context made current gets the stand-in too.
inline ContextRecord* currentContext() {
  auto* ctx = static_cast<ContextRecord*>(tnx_glapi.getContext());
  return ctx ? ctx : &tnxX11NoContext;
}
