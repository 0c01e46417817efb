// glNormal, glTexCoord, glMultiTexCoord and glFogCoord.
#include "client/chip/immediate/entries.h"
#include "client/context/state/errors.h"
#include "client/context/vertex/texture_enums.h"

namespace {

template <class Type>
inline void writeNormal(const Type* n) {
  ContextRecord* ctx = currentContext();
  const float normal[] = {immediate::normalised(n[0]), immediate::normalised(n[1]), immediate::normalised(n[2])};
  ctx->attribs.current.lastNormalPacket = immediate::writeFloats(ctx, registerHeader(immediate::REG_NORMAL, 3), normal);
  immediate::advance(ctx, 4);
}

constexpr std::uint32_t texCoordHeader(std::uint32_t unit, std::uint32_t count) {
  return registerHeader(immediate::REG_TEX_COORD + 16 * unit, count);
}

// The chip supplies missing r and q, but not t.
template <int size, class Type>
inline void writeTexCoord(const Type* c) {
  ContextRecord* ctx = currentContext();
  constexpr int sent = size < 2 ? 2 : size;
  float coordinates[sent] = {};
  for (int i = 0; i < size; i++) coordinates[i] = static_cast<float>(c[i]);
  ctx->attribs.current.lastTexCoordPacket[0] = immediate::writeFloats(ctx, texCoordHeader(0, sent), coordinates);
  immediate::advance(ctx, 1 + sent);
}

template <int size, class Type>
inline void writeMultiTexCoord(GLenum target, const Type* c) {
  ContextRecord* ctx = currentContext();
  const std::uint32_t unit = textureUnitOf(target);
  if (unit >= static_cast<std::uint32_t>(ctx->limits.textureCoords)) return __glSetError(GL_INVALID_ENUM);
  constexpr int sent = size < 2 ? 2 : size;
  float coordinates[sent] = {};
  for (int i = 0; i < size; i++) coordinates[i] = static_cast<float>(c[i]);
  CurrentAttributes& current = ctx->attribs.current;
  current.lastTexCoordPacket[unit] = immediate::writeFloats(ctx, texCoordHeader(unit, sent), coordinates);
  float* stored = current.texCoord[unit];
  stored[1] = stored[2] = 0, stored[3] = 1;
  std::memcpy(stored, coordinates, 4 * size);
  immediate::advance(ctx, 1 + sent);
}

inline void setFogCoord(float coordinate) {
  ContextRecord* ctx = currentContext();
  ctx->attribs.current.fogCoord = coordinate;
  if (ctx->chip.writeFogCoord) ctx->chip.writeFogCoord(ctx, coordinate);
}

}  // namespace

#define NORMAL(suffix, type)                                    \
  void __glim_TavikTCLNormal3##suffix(type x, type y, type z) { \
    const type n[] = {x, y, z};                                 \
    writeNormal(n);                                             \
  }                                                             \
  void __glim_TavikTCLNormal3##suffix##v(const type* n) { writeNormal(n); }

#define COORDINATE_FORMS(suffix, type, name, ending, target, arguments, write)                      \
  void __glim_TavikTCL##name##1##suffix##ending(target type s) {                                    \
    const type c[] = {s};                                                                           \
    write<1>(arguments c);                                                                          \
  }                                                                                                 \
  void __glim_TavikTCL##name##2##suffix##ending(target type s, type t) {                            \
    const type c[] = {s, t};                                                                        \
    write<2>(arguments c);                                                                          \
  }                                                                                                 \
  void __glim_TavikTCL##name##3##suffix##ending(target type s, type t, type r) {                    \
    const type c[] = {s, t, r};                                                                     \
    write<3>(arguments c);                                                                          \
  }                                                                                                 \
  void __glim_TavikTCL##name##4##suffix##ending(target type s, type t, type r, type q) {            \
    const type c[] = {s, t, r, q};                                                                  \
    write<4>(arguments c);                                                                          \
  }                                                                                                 \
  void __glim_TavikTCL##name##1##suffix##v##ending(target const type* c) { write<1>(arguments c); } \
  void __glim_TavikTCL##name##2##suffix##v##ending(target const type* c) { write<2>(arguments c); } \
  void __glim_TavikTCL##name##3##suffix##v##ending(target const type* c) { write<3>(arguments c); } \
  void __glim_TavikTCL##name##4##suffix##v##ending(target const type* c) { write<4>(arguments c); }
#define NOTHING
#define COMMA ,
#define TARGET GLenum target COMMA
#define TARGET_VALUE target COMMA
#define TEX_COORD(suffix, type)                                               \
  COORDINATE_FORMS(suffix, type, TexCoord, , NOTHING, NOTHING, writeTexCoord) \
  COORDINATE_FORMS(suffix, type, MultiTexCoord, ARB, TARGET, TARGET_VALUE, writeMultiTexCoord)

extern "C" {
NORMAL(b, GLbyte)
NORMAL(s, GLshort)
NORMAL(i, GLint)
NORMAL(f, GLfloat)
NORMAL(d, GLdouble)
TEX_COORD(s, GLshort)
TEX_COORD(i, GLint)
TEX_COORD(f, GLfloat)
TEX_COORD(d, GLdouble)

void __glim_TavikTCLFogCoordfEXT(GLfloat coordinate) { setFogCoord(coordinate); }
void __glim_TavikTCLFogCoordfvEXT(const GLfloat* coordinate) { setFogCoord(*coordinate); }
void __glim_TavikTCLFogCoorddEXT(GLdouble coordinate) { setFogCoord(static_cast<float>(coordinate)); }
void __glim_TavikTCLFogCoorddvEXT(const GLdouble* coordinate) { setFogCoord(static_cast<float>(*coordinate)); }

// Sent with its sign, which programs may read. Fixed-function fog handles negative coordinates itself.
void __TavikTCLWriteFogCoord(ContextRecord* ctx, float coordinate) {
  std::uint32_t* const packet = ctx->chipContext.commands.write;
  immediate::advanceTo(ctx, writeRegister(packet, immediate::REG_FOG_COORD, std::bit_cast<std::uint32_t>(coordinate)));
}
}
