// Vertex blending: weights, and positions and normals of further vertex streams.
#include "client/chip/immediate/entries.h"
#include "client/context/state/errors.h"
#include "client/context/vertex/weights.h"

using namespace immediate;

namespace {

template <class Type>
void setWeights(GLint size, const Type* weights) {
  ContextRecord* ctx = currentContext();
  if (!storeWeights<Type>(ctx, size, weights, normalised)) return;
  const float(&stored)[4] = ctx->attribs.current.weight;
  std::uint32_t* out = ctx->chipContext.commands.write;
  for (std::uint32_t i = 0; i < std::size(stored); i++)
    out = writeRegister(out, REG_WEIGHT + 4 * i, std::bit_cast<std::uint32_t>(stored[i]));
  advanceTo(ctx, out);
}

template <int size, class Type>
void setStreamPosition(ContextRecord* ctx, int stream, const Type* v) {
  float* stored = ctx->attribs.current.streamPosition[stream];
  stored[2] = 0, stored[3] = 1;
  for (int i = 0; i < size; i++) stored[i] = static_cast<float>(v[i]);
  std::uint32_t words[4];
  std::memcpy(words, stored, sizeof words);
  advanceTo(ctx, writeRegisters(ctx->chipContext.commands.write, REG_STREAM_POSITION, words, size));
}

template <class Type>
void setStreamNormal(ContextRecord* ctx, int stream, const Type* n) {
  float* stored = ctx->attribs.current.streamNormal[stream];
  for (int i = 0; i < 3; i++) stored[i] = normalised(n[i]);
  std::uint32_t words[3];
  std::memcpy(words, stored, sizeof words);
  advanceTo(ctx, writeRegisters(ctx->chipContext.commands.write, REG_STREAM_NORMAL, words, 3));
}

}  // namespace

#define WEIGHTS(suffix, type) \
  void __glim_TavikTCLWeight##suffix##vARB(GLint size, const type* weights) { setWeights(size, weights); }

// Stream 0 is that of glVertex and glNormal.
#define STREAM(name, plain, size, suffix, type, parameters, values, set)               \
  void __glim_TavikTCL##name##size##suffix##ZOX parameters {                           \
    ContextRecord* ctx = currentContext();                                             \
    const int number = streamOf(ctx, stream);                                          \
    const type v[] = values;                                                           \
    if (number == 0) return ctx->dispatch.immediateDispatch.plain##size##suffix##v(v); \
    if (number > 0) set(ctx, number, v);                                               \
  }                                                                                    \
  void __glim_TavikTCL##name##size##suffix##vZOX(GLenum stream, const type* v) {       \
    ContextRecord* ctx = currentContext();                                             \
    const int number = streamOf(ctx, stream);                                          \
    if (number == 0) return ctx->dispatch.immediateDispatch.plain##size##suffix##v(v); \
    if (number > 0) set(ctx, number, v);                                               \
  }
#define LIST(...) \
  { __VA_ARGS__ }
#define POSITIONS(suffix, type)                                                                                    \
  STREAM(VertexStream, Vertex, 2, suffix, type, (GLenum stream, type x, type y), LIST(x, y), setStreamPosition<2>) \
  STREAM(VertexStream, Vertex, 3, suffix, type, (GLenum stream, type x, type y, type z), LIST(x, y, z),            \
         setStreamPosition<3>)                                                                                     \
  STREAM(VertexStream, Vertex, 4, suffix, type, (GLenum stream, type x, type y, type z, type w), LIST(x, y, z, w), \
         setStreamPosition<4>)
#define NORMALS(suffix, type) \
  STREAM(NormalStream, Normal, 3, suffix, type, (GLenum stream, type x, type y, type z), LIST(x, y, z), setStreamNormal)

extern "C" {
WEIGHTS(b, GLbyte)
WEIGHTS(s, GLshort)
WEIGHTS(i, GLint)
WEIGHTS(f, GLfloat)
WEIGHTS(d, GLdouble)
WEIGHTS(ub, GLubyte)
WEIGHTS(us, GLushort)
WEIGHTS(ui, GLuint)
POSITIONS(s, GLshort)
POSITIONS(i, GLint)
POSITIONS(f, GLfloat)
POSITIONS(d, GLdouble)
NORMALS(b, GLbyte)
NORMALS(s, GLshort)
NORMALS(i, GLint)
NORMALS(f, GLfloat)
NORMALS(d, GLdouble)
}
