#include "client/entry/array_emission.h"

#include <algorithm>
#include <utility>

#include "client/core/context.h"
#include "client/core/current_context.h"
#include "client/core/optional.h"
#include "client/dispatch/gl_routines.h"
#include "client/vertex/buffer_mapping.h"


namespace {

constexpr GLuint firstStream = 0x876D;

// What an array's procedure is told beside the element.
GLuint selector(const VertexArrayState& arrays, int place) {
  if (place < ARRAY_NORMAL) return firstStream + static_cast<GLuint>(place);
  if (place < ARRAY_TEX_COORD) return firstStream + static_cast<GLuint>(place - ARRAY_NORMAL);
  if (place < ARRAY_WEIGHT) return GL_TEXTURE0 + static_cast<GLuint>(place - ARRAY_TEX_COORD);
  const VertexArrayDescriptor& array = arrays.arrays[place];
  return static_cast<GLuint>(place == ARRAY_WEIGHT ? array.size : array.attribIndex);
}

const void* elementOf(const VertexArrayDescriptor& array, int index) {
  return static_cast<const std::uint8_t*>(array.address) + static_cast<std::ptrdiff_t>(index) * array.stride;
}

void emit(ContextRecord* ctx, int place, int index) {
  VertexArrayDescriptor& array = ctx->vertex.arrays.arrays[place];
  const bool mapped = array.bufferName;
  if (mapped) __glMapVertexBufferObject(ctx, &array);
  if (array.address || !array.bufferName) array.callProc(selector(ctx->vertex.arrays, place), elementOf(array, index));
  if (mapped) __glUnmapVertexBufferObject(ctx, &array);
}

template <int arrays>
void emitPlain(ContextRecord* ctx, int first, int last) {
  const VertexArrayState& state = ctx->vertex.arrays;
  const auto call = [&state](int place, int index) {
    const VertexArrayDescriptor& array = state.arrays[place];
    array.callProc(selector(state, place), elementOf(array, index));
  };
  for (int i = first; i < last; ++i) {
    if constexpr (arrays & 1) call(ARRAY_COLOR, i);
    if constexpr (arrays & 2) call(ARRAY_NORMAL, i);
    if constexpr (arrays & 4) call(ARRAY_TEX_COORD, i);
    call(ARRAY_VERTEX, i);
  }
}

// work(indices), as what they are. False: no such type.
template <class Work>
bool withIndices(GLenum type, const void* indices, Work work) {
  switch (type) {
    case GL_UNSIGNED_BYTE:
      return work(static_cast<const GLubyte*>(indices));
    case GL_UNSIGNED_SHORT:
      return work(static_cast<const GLushort*>(indices));
    case GL_UNSIGNED_INT:
      return work(static_cast<const GLuint*>(indices));
    default:
      return false;
  }
}

}  // namespace

// The vertex comes last, because it takes all others with it.
void emitElement(ContextRecord* ctx, int index) {
  const VertexArrayState& state = ctx->vertex.arrays;
  for (const VertexArrayDescriptor* array = state.enabledArrays; array; array = array->next)
    if (array != state.arrays) emit(ctx, static_cast<int>(array - state.arrays), index);
  if (state.enableMask & 1u << ARRAY_VERTEX) emit(ctx, ARRAY_VERTEX, index);
}

void emitRange(ContextRecord* ctx, int first, int last) {
  const VertexArrayState& state = ctx->vertex.arrays;
  int places[ARRAY_COUNT], count = 0;
  const auto add = [&](int place) {
    if (state.enableMask >> place & 1) places[count++] = place;
  };
  for (const int place : {ARRAY_NORMAL + 0, ARRAY_NORMAL + 1, ARRAY_COLOR + 0}) add(place);
  for (int unit = 0; unit < ctx->limits.textureCoords; ++unit) add(ARRAY_TEX_COORD + unit);
  for (const int place : {ARRAY_SECONDARY_COLOR + 0, ARRAY_FOG_COORD + 0, ARRAY_WEIGHT + 0, ARRAY_VERTEX + 1})
    add(place);
  if (ctx->attribs.enables.flags[ENABLE_VERTEX_PROGRAMMABLE])
    for (int i = 1; i < ctx->limits.vertexAttribs; ++i)
      if (state.genericMask >> i & 1) places[count++] = ARRAY_GENERIC + i;
  add(ARRAY_EDGE_FLAG);
  add(ARRAY_VERTEX);
  for (int index = first; index < last; ++index)
    for (int i = 0; i < count; ++i) emit(ctx, places[i], index);
}

const RangeEmitter plainRangeEmitters[8] = {emitPlain<0>, emitPlain<1>, emitPlain<2>, emitPlain<3>,
                                            emitPlain<4>, emitPlain<5>, emitPlain<6>, emitPlain<7>};

bool scanIndices(const ContextRecord* ctx, GLsizei count, GLenum type, const void* indices, std::uint32_t* first,
                 std::uint32_t* range) {
  return count > 0 && withIndices(type, indices, [&](const auto* index) {
           const auto [lowest, highest] = std::minmax_element(index, index + count);
           const std::uint64_t span = std::uint64_t{*highest} - *lowest + 1;
           if (span > static_cast<std::uint64_t>(ctx->limits.elementIndices)) return false;
           *first = *lowest;
           *range = static_cast<std::uint32_t>(span);
           return true;
         });
}

void emitElements(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices) {
  if (std::exchange(ctx->dirty.validateNeeded, 0)) ctx->procs.validate(ctx);
  if (!(ctx->vertex.arrays.enableMask & 1u << ARRAY_VERTEX)) return;
  const DispatchTable& gl = ctx->dispatch.immediateDispatch;
  gl.Begin(mode);
  withIndices(type, indices, [&](const auto* index) {
    for (GLsizei i = 0; i < count; ++i) emitElement(ctx, static_cast<int>(index[i]));
    return true;
  });
  gl.End();
}

extern "C" {

// Each attribute has indices of its own, to elements of three floats.
void __glim_DrawElementsTNX(GLenum mode, GLsizei count, const GLuint* vertexIndices, const GLuint* normalIndices,
                            const GLuint* texCoordIndices) {
  ContextRecord* ctx = currentContext();
  const DispatchTable& gl = ctx->dispatch.immediateDispatch;
  VertexArrayState& state = ctx->vertex.arrays;
  const auto element = [&state](int place, GLuint index) {
    return static_cast<const GLfloat*>(state.arrays[place].address) + std::size_t{index} * 3;
  };
  constexpr int places[] = {ARRAY_VERTEX, ARRAY_NORMAL, ARRAY_TEX_COORD};
  for (const int place : places) __glMapVertexBufferObject(ctx, &state.arrays[place]);
  const auto isGiven = [&state](int place) { return state.enableMask >> place & 1 && state.arrays[place].address; };
  const bool normals = isGiven(ARRAY_NORMAL), coordinates = isGiven(ARRAY_TEX_COORD);
  if (!state.arrays[ARRAY_VERTEX].address) count = 0;  // the positions need not be enabled, but there must be some
  gl.Begin(mode);
  for (GLsizei i = 0; i < count; ++i) {
    if (normals) gl.Normal3fv(element(ARRAY_NORMAL, normalIndices[i]));
    if (coordinates) gl.TexCoord2fv(element(ARRAY_TEX_COORD, texCoordIndices[i]));
    gl.Vertex3fv(element(ARRAY_VERTEX, vertexIndices[i]));
  }
  gl.End();
  for (const int place : places) __glUnmapVertexBufferObject(ctx, &state.arrays[place]);
}

// A triangle is three indices and a word: which edges show, and whether it is left out.
void __glim_DrawWireTrianglesTNX(GLsizei count, const GLuint* triangles, const void*, const GLfloat* vertices) {
  constexpr GLuint leftOut = 8;
  const DispatchTable& gl = currentContext()->dispatch.immediateDispatch;
  gl.PolygonMode(GL_FRONT_AND_BACK, GL_LINE);
  gl.Begin(GL_TRIANGLES);
  for (const GLuint* triangle = triangles; count-- > 0; triangle += 4) {
    if (triangle[3] & leftOut) continue;
    for (int corner = 0; corner < 3; ++corner) {
      gl.EdgeFlag(triangle[3] >> corner & 1);
      gl.Vertex3fv(vertices + std::size_t{triangle[corner]} * 3);
    }
  }
  gl.End();
  gl.PolygonMode(GL_FRONT_AND_BACK, GL_FILL);
}

}  // extern "C"
