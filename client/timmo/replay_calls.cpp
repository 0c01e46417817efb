// Attribute and vertex calls while a frame is replayed: each compares one checksum with the recorded one.
#include "client/timmo/combine.h"

namespace {

// False: the caller passes the call to the immediate table. In by-reference mode the primitive may be collected: then
// take() adds the call.
template <class Take>
inline bool match(ContextRecord* ctx, std::uint32_t word, std::uint32_t place, Take take) {
  TimmoState& timmo = *ctx->timmo;
  if (timmo.combineStart) return take();
  if (*timmo.checksumCursor++ == word) return true;
  const int result = __TavikTCLResumeBufferTIMMOEXTREME(ctx, word, place);
  return result == TIMMO_COLLECT ? take() : !result;
}

inline bool matchAttribute(ContextRecord* ctx, const TimmoCall& call, std::uint32_t place) {
  const std::uint32_t word = call.word(ctx->timmo->openPrimitive);
  if (!match(ctx, word, place, [&] { return collectAttribute(ctx, call, word, place); })) return false;
  call.makeCurrent(ctx->attribs.current);
  return true;
}

// Vertices outside of primitives are not recorded.
template <std::size_t size>
inline bool matchVertex(ContextRecord* ctx, const std::array<float, size>& position, std::uint32_t word,
                        std::uint32_t place) {
  return !ctx->timmo->openPrimitive ||
         match(ctx, word, place, [&] { return collectPosition(ctx, position, word, place); });
}

// Fast path: nearly all calls are in a primitive and match at once. Everything else is in separate routines, so that
// these calls need not save registers on the stack. Outside of primitives, the cursor is never at such a checksum.
[[gnu::always_inline]] inline bool pass(TimmoState& timmo, std::uint32_t word) {
  if (*timmo.checksumCursor != word) [[unlikely]]
    return false;
  timmo.checksumCursor++;
  return true;
}

}  // namespace

extern "C" {
#define ENTRY(name, make, size, parameters, arguments)                                                    \
  void __glim_TavikTCL##name##CompareTIMMOEXTREME parameters {                                            \
    ContextRecord* ctx = currentContext();                                                                \
    if (!matchAttribute(ctx, make<size>(elementsOf arguments), pointerChecksum arguments))                \
      ctx->dispatch.immediateDispatch.name arguments;                                                     \
  }                                                                                                       \
  void __glim_TavikTCL##name##CompareTIMMO parameters {                                                   \
    ContextRecord* ctx = currentContext();                                                                \
    const TimmoCall call = make<size>(elementsOf arguments);                                              \
    if (!pass(*ctx->timmo, call.word(true))) return __glim_TavikTCL##name##CompareTIMMOEXTREME arguments; \
    call.setValues(ctx->attribs.current);                                                                 \
  }
TIMMO_ATTRIBUTE_CALLS(ENTRY)
#undef ENTRY
#define ENTRY(name, make, size, parameters, arguments)                                        \
  void __glim_TavikTCL##name##CompareTIMMOEXTREME parameters {                                \
    ContextRecord* ctx = currentContext();                                                    \
    const std::uint32_t word = vertexChecksum<size>(elementsOf arguments);                    \
    if (!matchVertex(ctx, make<size>(elementsOf arguments), word, pointerChecksum arguments)) \
      ctx->dispatch.immediateDispatch.name arguments;                                         \
  }                                                                                           \
  void __glim_TavikTCL##name##CompareTIMMO parameters {                                       \
    if (!pass(*currentContext()->timmo, vertexChecksum<size>(elementsOf arguments)))          \
      __glim_TavikTCL##name##CompareTIMMOEXTREME arguments;                                   \
  }
TIMMO_VERTEX_CALLS(ENTRY)
#undef ENTRY
}
