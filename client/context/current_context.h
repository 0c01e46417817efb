// The context of the calling thread, as every entry point finds it.
#pragma once

#include "abi/glapi.h"

struct ContextRecord;

extern "C" {
extern GlapiTable tnx_glapi;           // the GL library's services
extern ContextRecord tnxX11NoContext;  // stands in while no context is current: every GL call through it does nothing
}

// The library keeps it as well, but asking there takes a call, and calls like glColor do little more than that.
extern constinit thread_local ContextRecord* contextOfThread __attribute__((tls_model("initial-exec")));

// Never null: a thread that never had a context made current gets the stand-in too.
inline ContextRecord* currentContext() { return contextOfThread; }
void setCurrentContext(ContextRecord* ctx);
