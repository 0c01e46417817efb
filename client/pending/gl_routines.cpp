// Stands in for the GL functions that are not built yet. Each refuses the call as GL refuses what it does not allow,
// and writes nothing. The real routine takes its place when it is linked: then nothing here needs to change.
#include "client/dispatch/gl_routines.h"

#include "client/core/context.h"
#include "client/core/current_context.h"
#include "client/pending/pending.h"
#include "client/state/errors.h"

template <class Result>
static Result refuse() {
  __glSetError(GL_INVALID_OPERATION);
  return Result();
}

#define PENDING_GEN(result, name, parameters) \
  PENDING result __glim_##name parameters { return refuse<result>(); }
#define PENDING_VC(result, name, parameters) \
  PENDING result GL_VC_##name parameters { return refuse<result>(); }
#define PENDING_REFUSE(result, name, parameters)
#define PENDING_FORWARD(result, name, parameters)

// Without a recorder the call runs at once.
#define PENDING_LC(result, name, parameters, arguments) \
  PENDING result __gllc_##name parameters { return currentContext()->dispatch.immediateDispatch.name arguments; }
#define PENDING_IMM(result, name, parameters, arguments)

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, ...) \
  PENDING_##imm(result, name, parameters) PENDING_##list(result, name, parameters, arguments)
#include "client/dispatch/gl_entries.def"
#undef GL_ENTRY
}
