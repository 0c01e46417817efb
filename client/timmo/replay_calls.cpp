// Attributes and vertices while a frame is replayed: one word each, to be compared with the recorded one.
#include "client/timmo/calls.h"

namespace {

// False: the call belongs to the immediate table.
inline bool matchWord(ContextRecord* ctx, std::uint32_t word) {
  return *ctx->timmo->checksumCursor++ == word || !__TavikTCLResumeBufferTIMMO(ctx, word);
}

inline bool matchAttribute(ContextRecord* ctx, const TimmoCall& call) {
  TimmoState& timmo = *ctx->timmo;
  const bool inside = timmo.openPrimitive;
  if (!matchWord(ctx, call.word(inside))) return false;
  if (inside) timmo.latchesStale = true;
  call.makeCurrent(ctx->attribs.current);
  return true;
}

// A vertex outside of any primitive was not recorded.
template <std::size_t size>
inline bool matchVertex(ContextRecord* ctx, const std::array<float, size>& position) {
  return !ctx->timmo->openPrimitive || matchWord(ctx, vertexWord(position));
}

}  // namespace

extern "C" {
#define ENTRY(name, make, size, parameters, arguments)                                                          \
  void __glim_TavikTCL##name##CompareTIMMO parameters {                                                         \
    ContextRecord* ctx = currentContext();                                                                      \
    if (!matchAttribute(ctx, make<size>(elementsOf arguments))) ctx->dispatch.immediateDispatch.name arguments; \
  }
TIMMO_ATTRIBUTE_CALLS(ENTRY)
#undef ENTRY
#define ENTRY(name, make, size, parameters, arguments)                                                       \
  void __glim_TavikTCL##name##CompareTIMMO parameters {                                                      \
    ContextRecord* ctx = currentContext();                                                                   \
    if (!matchVertex(ctx, make<size>(elementsOf arguments))) ctx->dispatch.immediateDispatch.name arguments; \
  }
TIMMO_VERTEX_CALLS(ENTRY)
#undef ENTRY
}
