// Attributes and vertices while a frame is replayed: one word each, to be compared with the recorded one.
#include "client/timmo/combine.h"

namespace {

// False: the call belongs to the immediate table.
inline bool matchWord(ContextRecord* ctx, std::uint32_t word) {
  return *ctx->timmo->checksumCursor++ == word || !__TavikTCLResumeBufferTIMMO(ctx, word);
}

// By-reference mode. The call may belong to a primitive that is gathered: `take` does that.
template <class Take>
inline bool matchPlace(ContextRecord* ctx, std::uint32_t word, std::uint32_t place, Take take) {
  TimmoState& timmo = *ctx->timmo;
  if (timmo.combineStart) return take();
  if (*timmo.checksumCursor++ == word) return true;
  const int result = __TavikTCLResumeBufferTIMMOEXTREME(ctx, word, place);
  return result == TIMMO_GATHER ? take() : !result;
}

template <bool byReference>
inline bool matchAttribute(ContextRecord* ctx, const TimmoCall& call, std::uint32_t place = 0) {
  TimmoState& timmo = *ctx->timmo;
  const bool inside = timmo.openPrimitive;
  const std::uint32_t word = call.word(inside);
  if constexpr (byReference) {
    if (!matchPlace(ctx, word, place, [&] { return gatherAttribute(ctx, call, word, place); })) return false;
  } else if (!matchWord(ctx, word)) {
    return false;
  }
  if (inside) timmo.latchesStale = true;
  call.makeCurrent(ctx->attribs.current);
  return true;
}

// A vertex outside of any primitive was not recorded.
template <bool byReference, std::size_t size>
inline bool matchVertex(ContextRecord* ctx, const std::array<float, size>& position, std::uint32_t place = 0) {
  if (!ctx->timmo->openPrimitive) return true;
  const std::uint32_t word = vertexWord(position);
  if constexpr (byReference)
    return matchPlace(ctx, word, place, [&] { return gather(ctx, position, word, place); });
  else
    return matchWord(ctx, word);
}

// Nearly all calls are in a primitive and match at once. What else there is to do stays outside of them, so that they
// keep nothing in memory.
[[gnu::always_inline]] inline bool passAttribute(ContextRecord* ctx, const TimmoCall& call) {
  TimmoState& timmo = *ctx->timmo;
  if (!timmo.openPrimitive || *timmo.checksumCursor != call.word(true)) return false;
  timmo.checksumCursor++;
  timmo.latchesStale = true;
  call.makeCurrent(ctx->attribs.current);
  return true;
}

template <std::size_t size>
[[gnu::always_inline]] inline bool passVertex(ContextRecord* ctx, const std::array<float, size>& position) {
  TimmoState& timmo = *ctx->timmo;
  if (!timmo.openPrimitive || *timmo.checksumCursor != vertexWord(position)) return false;
  timmo.checksumCursor++;
  return true;
}

}  // namespace

extern "C" {
#define ENTRY(name, make, size, parameters, arguments)                                                                 \
  [[gnu::noinline]] static void other##name parameters {                                                               \
    ContextRecord* ctx = currentContext();                                                                             \
    if (!matchAttribute<false>(ctx, make<size>(elementsOf arguments))) ctx->dispatch.immediateDispatch.name arguments; \
  }                                                                                                                    \
  void __glim_TavikTCL##name##CompareTIMMO parameters {                                                                \
    ContextRecord* ctx = currentContext();                                                                             \
    if (!passAttribute(ctx, make<size>(elementsOf arguments))) other##name arguments;                                  \
  }                                                                                                                    \
  void __glim_TavikTCL##name##CompareTIMMOEXTREME parameters {                                                         \
    ContextRecord* ctx = currentContext();                                                                             \
    if (!matchAttribute<true>(ctx, make<size>(elementsOf arguments), placeWord arguments))                             \
      ctx->dispatch.immediateDispatch.name arguments;                                                                  \
  }
TIMMO_ATTRIBUTE_CALLS(ENTRY)
#undef ENTRY
#define ENTRY(name, make, size, parameters, arguments)                                                              \
  [[gnu::noinline]] static void other##name parameters {                                                            \
    ContextRecord* ctx = currentContext();                                                                          \
    if (!matchVertex<false>(ctx, make<size>(elementsOf arguments))) ctx->dispatch.immediateDispatch.name arguments; \
  }                                                                                                                 \
  void __glim_TavikTCL##name##CompareTIMMO parameters {                                                             \
    ContextRecord* ctx = currentContext();                                                                          \
    if (!passVertex(ctx, make<size>(elementsOf arguments))) other##name arguments;                                  \
  }                                                                                                                 \
  void __glim_TavikTCL##name##CompareTIMMOEXTREME parameters {                                                      \
    ContextRecord* ctx = currentContext();                                                                          \
    if (!matchVertex<true>(ctx, make<size>(elementsOf arguments), placeWord arguments))                             \
      ctx->dispatch.immediateDispatch.name arguments;                                                               \
  }
TIMMO_VERTEX_CALLS(ENTRY)
#undef ENTRY
}
