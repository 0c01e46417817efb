// Stands in for the recording's own routines: the recording is left, as for any other call.
#include "client/dispatch/recording_routines.h"
#include "client/pending/pending.h"

#define OWN_OUT_OWN(result, name, parameters, arguments)                                                           \
  PENDING result __glim_##name##InsertTIMMO parameters{                                                            \
      GL_RUN_UNRECORDED(result, name, arguments, OUT_OWN)} PENDING result __glim_##name##CompareTIMMO parameters { \
    GL_RUN_UNRECORDED(result, name, arguments, OUT_OWN)                                                            \
  }
#define OWN_OUT_END(...)
#define OWN_IN_END(...)
#define OWN_OUT_KEEP(...)
#define OWN_IN_KEEP(...)
#define OWN_OUT_PLAIN(...)

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct) \
  OWN_##record(result, name, parameters, arguments)
#include "client/dispatch/gl_entries.def"
#undef GL_ENTRY
}
