// Attributes and vertices while a frame is recorded. Between glBegin and glEnd an attribute is a word for later frames
// to match, and its value goes into the vertices; outside it is a packet, as the chip's immediate mode writes it.
#include "client/timmo/calls.h"

namespace {

std::uint32_t groupOf(std::uint32_t flag) {
  return flag & TIMMO_COLOR ? TIMMO_COLOR : flag & TIMMO_COORDINATES ? TIMMO_COORDINATES : TIMMO_NORMAL;
}

// Do the open primitive's vertices have room for it? What they do not carry is 0, or 1 in the fourth place.
bool fits(const TimmoState& timmo, const TimmoCall& call) {
  if (!timmo.vertexDwords) return true;
  if (timmo.constAttribs & call.flag) return false;
  const std::uint32_t carried = timmo.primAttribs & groupOf(call.flag);
  if (!carried || carried == call.flag || carried & (TIMMO_NORMAL | TIMMO_COLOR_4 | TIMMO_COORDINATES_4)) return true;
  return call.values[3] == 1 && (carried != TIMMO_COORDINATES_2 || call.values[2] == 0);
}

bool leave(ContextRecord* ctx) {
  __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_LEAVE);
  return false;
}

// False: the call belongs to the immediate table.
inline bool recordAttribute(ContextRecord* ctx, const TimmoCall& call) {
  TimmoState& timmo = *ctx->timmo;
  const bool inside = timmo.openPrimitive;
  if (inside && !fits(timmo, call)) return leave(ctx);
  const std::uint32_t dwords = inside ? 0 : call.count + 1;
  if (!__TavikTCLBufferCheckInsertTIMMO(ctx, dwords + 1)) return false;
  if (inside) {
    timmo.latchesStale = true;
  } else {
    timmo.dataCursor[0] = call.header;
    std::memcpy(timmo.dataCursor + 1, call.words, 4 * call.count);
    timmo.dataCursor += dwords;
  }
  appendWord(timmo, call.word(inside));
  timmo.vertexAttribs |= call.flag;
  call.makeCurrent(ctx->attribs.current);
  return true;
}

// What the vertices are like is known now: the words since glBegin move behind the packets for it.
bool settleVertices(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  timmo.primAttribs = timmo.vertexAttribs;
  timmo.firstVertexSeen = 1;
  timmo.leadWords = static_cast<std::uint16_t>(timmo.checksumCursor - timmo.openPrimitive - 1);
  if (__TavikTCLSetupEmbeddedTIMMO(ctx, ctx->vertex.cache.primitive, 1)) return false;
  std::uintptr_t* slot = &addressSlot(*timmo.currentBuffer, timmo.openPrimitive);
  slot[0] = reinterpret_cast<std::uintptr_t>(dataAreaOf(timmo, timmo.primVertexStart));
  slot[1] = reinterpret_cast<std::uintptr_t>(dataAreaOf(timmo, timmo.primPacket + 1));
  for (slot += 2; slot < timmo.addressCursor; slot++)
    *slot = reinterpret_cast<std::uintptr_t>(dataAreaOf(timmo, timmo.dataCursor));
  return true;
}

std::uint32_t* append(std::uint32_t* out, const float* values, std::size_t count) {
  std::memcpy(out, values, 4 * count);
  return out + count;
}

template <std::size_t size>
inline bool recordVertex(ContextRecord* ctx, const std::array<float, size>& position) {
  constexpr std::uint32_t flag = positionFlag(size), mostDwords = 0x3FFF, mostVertices = 0xFFFC;
  TimmoState& timmo = *ctx->timmo;
  if (!timmo.openPrimitive) return true;
  timmo.vertexAttribs |= flag;
  if (!timmo.vertexDwords && !settleVertices(ctx)) return leave(ctx);
  if ((timmo.primAttribs & TIMMO_POSITION) != flag) return leave(ctx);
  if (!__TavikTCLBufferCheckInsertTIMMO(ctx, timmo.vertexDwords)) return false;
  if (timmo.vertexDwords + dwordsBetween(timmo.primPacket + 1, timmo.dataCursor) > mostDwords ||
      timmo.primVertexCount > mostVertices) {
    if (!__TavikTCLBreakPrimitiveInsertTIMMO(ctx)) return false;
  }
  if constexpr (size == 4)
    timmo.boxValid = false;
  else
    widenBox(timmo.currentBox, position[0], position[1], size == 3 ? position[size - 1] : 0);

  const std::uint32_t carried = timmo.primAttribs;
  const CurrentAttributes& current = ctx->attribs.current;
  std::uint32_t* out = append(timmo.dataCursor, position.data(), size);
  if (carried & TIMMO_NORMAL) out = append(out, current.streamNormal[0], 3);
  if (carried & TIMMO_COLOR) out = append(out, current.color, carried & TIMMO_COLOR_3 ? 3 : 4);
  if (carried & TIMMO_COORDINATES)
    out = append(out, current.texCoord[0], carried & TIMMO_COORDINATES_2 ? 2 : carried & TIMMO_COORDINATES_3 ? 3 : 4);
  timmo.dataCursor = out;
  timmo.primVertexCount++;
  timmo.primitiveCursor->vertexCount++;
  appendWord(timmo, vertexWord(position));
  return true;
}

}  // namespace

extern "C" {
#define ENTRY(name, make, size, parameters, arguments)                                                           \
  void __glim_TavikTCL##name##InsertTIMMO parameters {                                                           \
    ContextRecord* ctx = currentContext();                                                                       \
    if (!recordAttribute(ctx, make<size>(elementsOf arguments))) ctx->dispatch.immediateDispatch.name arguments; \
  }
TIMMO_ATTRIBUTE_CALLS(ENTRY)
#undef ENTRY
#define ENTRY(name, make, size, parameters, arguments)                                                        \
  void __glim_TavikTCL##name##InsertTIMMO parameters {                                                        \
    ContextRecord* ctx = currentContext();                                                                    \
    if (!recordVertex(ctx, make<size>(elementsOf arguments))) ctx->dispatch.immediateDispatch.name arguments; \
  }
TIMMO_VERTEX_CALLS(ENTRY)
#undef ENTRY
}
