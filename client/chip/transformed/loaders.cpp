// Vertex loaders: one for each loader form, so that none has to test what a vertex consists of.
#include <cstring>
#include <utility>

#include "client/chip/draw_writer.h"
#include "client/chip/programs/aa_stipple.h"
#include "client/chip/transformed/transformed.h"

namespace {

constexpr bool exists(std::uint32_t parts) { return !(parts & LOAD_BACK) || parts & LOAD_SECONDARY; }

constexpr std::uint32_t sizeOf(std::uint32_t form) {
  if (!exists(form)) return 0;
  return 8 + (form & LOAD_SECONDARY ? 3 : 0) + (form & LOAD_POINT_SIZE ? 1 : 0) + (form & LOAD_FOG ? 1 : 0) +
         (form & LOAD_BACK ? form & LOAD_FOG ? 8 : 7 : 0) + 4 * (form >> 4);
}

template <std::size_t count>
void put(std::uint32_t*& out, const float* values) {
  std::memcpy(out, values, count * sizeof(float));
  out += count;
}

template <std::uint32_t form>
void load(ContextRecord* ctx, const SoftwareVertex* vertex, const float* colors) {
  std::uint32_t*& write = ctx->chipContext.commands.write;
  std::uint32_t* out = write;
  put<4>(out, vertex->clip);
  if constexpr (form & LOAD_POINT_SIZE) {
    const StippleRecord* const emulation = stippleInForce(ctx);
    const float size = vertex->pointSize + static_cast<float>(emulation && emulation->needs.pointsOfAllSizes);
    put<1>(out, &size);
  }
  // Fog is sent as the secondary colour's fourth component where there is one.
  if constexpr ((form & LOAD_FOG) && !(form & LOAD_SECONDARY)) put<1>(out, &vertex->fog);
  put<4>(out, colors);
  if constexpr (form & LOAD_SECONDARY) put<3>(out, colors + 8);
  if constexpr ((form & LOAD_FOG) && (form & LOAD_SECONDARY)) put<1>(out, &vertex->fog);
  if constexpr (form & LOAD_BACK) {
    put<4>(out, colors + 4);
    put<form & LOAD_FOG ? 4 : 3>(out, colors + 12);  // the fourth is not read as fog here, but as a program's alpha
  }
  const int* const sets = ctx->vertex.cache.loaderSets;
  // A negative entry, ~set, is the set that carries the position, from which fragments compute their window position.
  for (std::uint32_t i = 0; i < form >> 4; ++i) put<4>(out, sets[i] < 0 ? vertex->clip : vertex->texture[sets[i]]);
  write = out;
}

}  // namespace

// The letters of a name are the parts: 2SL back colours, F fog, S secondary colour, P point size, T texture sets.
#define FORMS(FORM, sets, suffix)         \
  FORM(__TavikLoad##suffix, 0, sets)      \
  FORM(__TavikLoadS##suffix, 1, sets)     \
  FORM(__TavikLoadP##suffix, 2, sets)     \
  FORM(__TavikLoadSP##suffix, 3, sets)    \
  FORM(__TavikLoadF##suffix, 4, sets)     \
  FORM(__TavikLoadFS##suffix, 5, sets)    \
  FORM(__TavikLoadFP##suffix, 6, sets)    \
  FORM(__TavikLoadFSP##suffix, 7, sets)   \
  FORM(__TavikLoad2SL##suffix, 9, sets)   \
  FORM(__TavikLoad2SLP##suffix, 11, sets) \
  FORM(__TavikLoad2SLF##suffix, 13, sets) \
  FORM(__TavikLoad2SLFP##suffix, 15, sets)
#define ALL_FORMS(FORM) \
  FORMS(FORM, 0, )      \
  FORMS(FORM, 1, 1T)    \
  FORMS(FORM, 2, 2T)    \
  FORMS(FORM, 3, 3T)    \
  FORMS(FORM, 4, 4T)    \
  FORMS(FORM, 5, 5T)    \
  FORMS(FORM, 6, 6T)    \
  FORMS(FORM, 7, 7T)    \
  FORMS(FORM, 8, 8T)

extern "C" {

#define FORM(name, parts, sets)                                                      \
  void name(ContextRecord* ctx, const SoftwareVertex* vertex, const float* colors) { \
    load<parts + 16 * sets>(ctx, vertex, colors);                                    \
  }
ALL_FORMS(FORM)
#undef FORM

// Back colours always come with a secondary colour, so four of every sixteen forms do not exist.
#define NONE nullptr
#define ROW(suffix)                                                                                             \
  __TavikLoad##suffix, __TavikLoadS##suffix, __TavikLoadP##suffix, __TavikLoadSP##suffix, __TavikLoadF##suffix, \
      __TavikLoadFS##suffix, __TavikLoadFP##suffix, __TavikLoadFSP##suffix, NONE, __TavikLoad2SL##suffix, NONE, \
      __TavikLoad2SLP##suffix, NONE, __TavikLoad2SLF##suffix, NONE, __TavikLoad2SLFP##suffix
const VertexLoader lvp[loaderForms] = {ROW(), ROW(1T), ROW(2T), ROW(3T), ROW(4T), ROW(5T), ROW(6T), ROW(7T), ROW(8T)};
#undef ROW
#undef NONE

#define ROW(n)                                                                                                        \
  sizeOf(n), sizeOf(n + 1), sizeOf(n + 2), sizeOf(n + 3), sizeOf(n + 4), sizeOf(n + 5), sizeOf(n + 6), sizeOf(n + 7), \
      sizeOf(n + 8), sizeOf(n + 9), sizeOf(n + 10), sizeOf(n + 11), sizeOf(n + 12), sizeOf(n + 13), sizeOf(n + 14),   \
      sizeOf(n + 15)
const std::uint32_t TavikvxSizeTable[loaderForms] = {ROW(0),  ROW(16), ROW(32),  ROW(48), ROW(64),
                                                     ROW(80), ROW(96), ROW(112), ROW(128)};
#undef ROW

}  // extern "C"

bool openVertices(ContextRecord* ctx, std::uint32_t primitive, std::uint32_t count) {
  const std::uint32_t dwords = count * vertexDwords(ctx);
  DrawWriter out(ctx, FEED_INLINE, packetHeaderDwords + dwords);
  if (!out) return false;
  out.word(operationHeader(OP_DRAW_IMMEDIATE, 1 + dwords)).word(drawControl(FROM_PACKET, primitive, count));
  out.append(dwords);
  return true;
}
