// For tests: a context with the chip routines that programs need.
#pragma once

#include "client/shaders/fragment/compile/arb_program.h"
#include "client/shaders/fragment/program.h"
#include "client/testing/test_context.h"

struct ProgramContext : TestContext {
  ProgramContext() {
    ContextRecord* ctx = get();
    ctx->chip.fragment.initProgramState = __TavikFPInitProgramState;
    ctx->chip.fragment.compileProgram = __glZOXFPCompileCurrentProgram;
    ctx->chip.fragment.destroyPrivateData = __TavikFPDestroyPrivateData;
    ctx->chip.il.privateDataSize = __TavikProgramPrivateDataSize;
    ctx->chip.il.compileFragment = __TavikCompileILProgram;
    ctx->chip.il.activateFragment = __TavikActivateILProgram;
    ctx->chipContext.stippleUnit = -1;
    ctx->procs.pickMatrixProcs = __glGenericPickMatrixProcs;
    ctx->procs.pickInvTransposeProcs = __glGenericPickInvTransposeProcs;
    ctx->procs.pickVertexProcs = __glGenericPickVertexProcs;
    ctx->procs.normalize = __glNormalize;
    if (!__glEarlyInitContext(ctx)) std::abort();
    __glSoftResetContext(ctx);
  }
  ~ProgramContext() { __glDestroyContext(get()); }
  GLenum error() const { return std::exchange(get()->misc.error, 0); }
};
