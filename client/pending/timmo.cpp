// Stands in for the recording's own routines. Without them a context leaves the recording and draws by the ordinary
// road.
#include "client/dispatch/recording_routines.h"
#include "client/pending/pending.h"
#include "client/timmo/routines.h"

static int leave(ContextRecord* ctx) {
  __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_LEAVE);
  return 1;
}

extern "C" {
// 0 stands for nothing done and nothing found.
#define NOTHING(result, name, ...) \
  PENDING result name(__VA_ARGS__) { return nothing<result>(); }
#define LEAVES(name, ...) \
  PENDING int name(ContextRecord* ctx, __VA_ARGS__) { return leave(ctx); }

// Arrays
NOTHING(PrimitiveRecord*, __TavikTCLRollBackToCombineStreamStart, ContextRecord*, PrimitiveRecord*, TimmoBuffer**,
        std::uint32_t*)
PENDING int __TavikTCLSetupAOSIndexTIMMO(ContextRecord*, const TimmoBlock*, GLenum, std::uint32_t, std::uint32_t) {
  return 1;
}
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
// The cut goes through the drawing alone: what lies before it is drawn again.
PENDING void __TavikTCLSubmitByReferenceRunTIMMO(ContextRecord* ctx, int, int, std::uint32_t offset,
                                                 std::uint32_t dwords) {
  __TavikTCLSubmitRunTIMMO(ctx, offset, dwords);
}
}
