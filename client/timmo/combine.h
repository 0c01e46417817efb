// By-reference mode: calls with the same pointers as the recorded ones, but with new values. Such a primitive is
// collected, starting with the first changed call, and overwrites the recorded one if it ends the same way.
#pragma once

#include "client/timmo/record_vertex.h"

// Collects the next call. False: it does not match. The primitive continues without the recording, and the caller
// passes the call to the immediate table.
bool collectAttribute(ContextRecord* ctx, const TimmoCall& call, std::uint32_t word, std::uint32_t place);
// Memory for the next vertex; null: like false above.
std::uint32_t* collectVertex(ContextRecord* ctx, std::uint32_t flag, std::uint32_t word, std::uint32_t place);

template <std::size_t size>
inline bool collectPosition(ContextRecord* ctx, const std::array<float, size>& position, std::uint32_t word,
                            std::uint32_t place) {
  std::uint32_t* const vertex = collectVertex(ctx, positionFlag(size), word, place);
  if (vertex) writeVertex(vertex, position, ctx->timmo->primAttribs, ctx->attribs.current);
  return vertex;
}
