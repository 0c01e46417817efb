// Stands in for the recording's own routines. Without them a context leaves the recording and draws by the ordinary road.
#include "client/dispatch/recording_routines.h"
#include "client/pending/pending.h"
#include "client/timmo/routines.h"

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

PENDING bool validateRecorded(ContextRecord*, GLenum) { return false; }
PENDING void loadRecordedRoute(ContextRecord*) {}

static int leave(ContextRecord* ctx) {
  __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_LEAVE);
  return 1;
}

extern "C" {
#define GL_ENTRY(slot, name, result, parameters, arguments, imm, list, record, direct) \
  OWN_##record(result, name, parameters, arguments)
#include "client/dispatch/gl_entries.def"
#undef GL_ENTRY

// 0 stands for nothing done and nothing found.
#define NOTHING(result, name, ...) \
  PENDING result name(__VA_ARGS__) { return nothing<result>(); }
#define LEAVES(name, ...) \
  PENDING int name(ContextRecord* ctx, __VA_ARGS__) { return leave(ctx); }

// Set-up and submission
NOTHING(int, __glZOXTCLInitializeTIMMO, ContextRecord*)
NOTHING(void, __glZOXTCLCleanupTIMMO, ContextRecord*)
NOTHING(int, __glZOXAllocateBufferTIMMO, ContextRecord*)
NOTHING(int, __glZOXNextBufferTIMMO, ContextRecord*)
NOTHING(void, __glZOXSetBufferTIMMO, ContextRecord*, TimmoBuffer*)
NOTHING(int, __glZOXReserveBufferSpaceIndexTIMMO, ContextRecord*, TimmoBlock*, std::uint32_t)
NOTHING(int, __glZOXReserveBufferSpaceTIMMO, ContextRecord*, TimmoBlock*, std::uint32_t)
NOTHING(std::uint32_t, __glZOXReclaimBufferSpaceIndexTIMMO, ContextRecord*, std::uint32_t)
NOTHING(void, __glZOXSetGroupMarkerTIMMO, ContextRecord*)
NOTHING(void, __TavikTCLIndirectBufferTIMMO, ContextRecord*, std::uint32_t)
NOTHING(void, __TavikTCLSendTIMMOBuffer, ContextRecord*)
NOTHING(void, __TavikTCLSetCurrentStateTIMMO, ContextRecord*)
NOTHING(void, __TavikTCLCheckBoundingBoxTIMMO, ContextRecord*, std::uint32_t*)
NOTHING(void, __glZOXInitBBoxTIMMO, ContextRecord*, std::uint32_t)
NOTHING(void, __TavikTCLSubmitRunTIMMO, ContextRecord*, std::uint32_t, std::uint32_t)
NOTHING(void, __TavikTCLUncompleteTIMMOBuffer, ContextRecord*, int)
NOTHING(void, __TavikTCLUncompleteCombinedTIMMO, ContextRecord*)
NOTHING(void, __TavikTCLReopenPrimitiveTIMMO, ContextRecord*, std::uint32_t*, const std::uint32_t*, int)
NOTHING(void, __TavikTCLWriteCachedStateTIMMO, ContextRecord*)
NOTHING(void, __glZOXBeginNonTIMMO, ContextRecord*, GLenum)

// Recording
NOTHING(int, __TavikTCLBufferCheckInsertTIMMO, ContextRecord*, std::uint32_t)
NOTHING(int, __TavikTCLBreakPrimitiveInsertTIMMO, ContextRecord*)
NOTHING(int, __TavikTCLRecordStippleStateTIMMO, ContextRecord*, GLenum)
PENDING int __TavikTCLSetupEmbeddedTIMMO(ContextRecord*, GLenum, int) { return 1; }

// Replay
NOTHING(void, __TavikTCLSaveStatePatchTIMMO, ContextRecord*, std::uint32_t*)
NOTHING(void, __TavikTCLPatchStateTIMMO, ContextRecord*, std::uint32_t*)
NOTHING(void, __TavikTCLUndoStatePatchTIMMO, ContextRecord*, std::uint32_t*)
LEAVES(__TavikTCLCompareStippleStateTIMMO, GLenum)
NOTHING(void, __TavikTCLMismatchEndTIMMO, ContextRecord*)
PENDING int __TavikTCLCompareStreamControlTIMMO(ContextRecord* ctx) { return leave(ctx); }
LEAVES(__TavikTCLResumeBufferTIMMO, std::uint32_t)
LEAVES(__TavikTCLResumeBufferAETIMMO, std::uint32_t)
LEAVES(__TavikTCLResumeDrawArraysTIMMO, std::uint32_t)
LEAVES(__TavikTCLResyncBeginTIMMO, GLenum)
NOTHING(void, __TavikTCLResyncEndTIMMO, ContextRecord*)

// Arrays
NOTHING(int, __TavikTCLRecordStreamControlTIMMO, ContextRecord*)
NOTHING(PrimitiveRecord*, __TavikTCLRollBackToCombineStreamStart, ContextRecord*, PrimitiveRecord*, TimmoBuffer**,
        std::uint32_t*)
PENDING int __TavikTCLDrawArrayInsertGeneralTIMMO(ContextRecord*, GLenum, GLint, GLsizei) { return 2; }
PENDING int __TavikTCLSetupAOSTIMMO(ContextRecord*, TimmoBlock*, GLenum, std::uint32_t, std::uint32_t, std::uint32_t,
                                    std::uint32_t) {
  return 1;
}
PENDING int __TavikTCLSetupAOSIndexTIMMO(ContextRecord*, const TimmoBlock*, GLenum, std::uint32_t, std::uint32_t) {
  return 1;
}
NOTHING(int, __TavikTCLBuildStreamsTIMMO, ContextRecord*, const TimmoBlock*, std::uint32_t, std::uint32_t,
        std::uint32_t, TimmoStreams*)
NOTHING(int, __TavikTCLBuildIndexStreamsTIMMO, ContextRecord*, std::uint32_t, std::uint32_t, TimmoStreams*)

// By-reference mode
LEAVES(__TavikTCLResumeBufferTIMMOEXTREME, std::uint32_t, const void*, std::uint32_t)
LEAVES(__TavikTCLResumeBufferAETIMMOEXTREME, std::uint32_t, std::uint32_t, GLint)
LEAVES(__TavikTCLResumeDrawArraysTIMMOEXTREME, GLenum, GLint, GLsizei, std::uint32_t, std::uint32_t)
NOTHING(void, __TavikTCLDrawMatchedPrimitiveTIMMO, ContextRecord*)
LEAVES(__TavikTCLStartCombineTIMMO, const void*, std::uint32_t)
NOTHING(void, __TavikTCLCombineVertex3fTIMMO, GLfloat, GLfloat, GLfloat)
NOTHING(void, __TavikTCLCombineVertex3fvTIMMO, const GLfloat*)
NOTHING(void, __TavikTCLCombineArrayElementTIMMO, GLint)
NOTHING(void, __TavikTCLFinishCombineTIMMO, ContextRecord*, int)
NOTHING(int, __TavikTCLMatchCombinedTIMMO, ContextRecord*, PrimitiveRecord*, TimmoBuffer*, int, int)
NOTHING(std::uint32_t, __TavikTCLCombineFormatTIMMO, ContextRecord*, std::uint32_t)
NOTHING(std::uint32_t*, __TavikTCLFindVertexDataTIMMO, const std::uint32_t*)
NOTHING(void, __TavikTCLSubmitByReferenceRunTIMMO, ContextRecord*, int, int, std::uint32_t, std::uint32_t)
}
