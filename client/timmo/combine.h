// By-reference mode: calls that point to the same places as the recorded ones, where other values lie now. Such a
// primitive is gathered from the first changed call on, and takes the recorded one's place when it ends like that.
#pragma once

#include "client/timmo/record_vertex.h"

// The next call. False: it is none of the recorded ones, the primitive goes on by the ordinary road, and the call
// belongs to the immediate table.
bool gatherAttribute(ContextRecord* ctx, const TimmoCall& call, std::uint32_t word, std::uint32_t place);
// The record's next vertex; null as above.
std::uint32_t* gatherVertex(ContextRecord* ctx, std::uint32_t flag, std::uint32_t word, std::uint32_t place);

template <std::size_t size>
inline bool gather(ContextRecord* ctx, const std::array<float, size>& position, std::uint32_t word,
                   std::uint32_t place) {
  std::uint32_t* const vertex = gatherVertex(ctx, positionFlag(size), word, place);
  if (vertex) writeVertex(vertex, position, ctx->timmo->primAttribs, ctx->attribs.current);
  return vertex;
}
