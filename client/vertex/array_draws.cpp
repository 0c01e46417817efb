// Draws from client arrays, element by element through the calls that a program could make itself. The chip's own draws
// take over where they can.
#include "client/dispatch/gl_routines.h"
#include "client/state/setter.h"
#include "client/vertex/buffer_mapping.h"

namespace {

// What a call behind an array is told beside the element.
GLuint selectorOf(const VertexArrayState& arrays, int index) {
  if (index < ARRAY_NORMAL) return GL_VERTEX_STREAM0_ZOX + static_cast<GLuint>(index - ARRAY_VERTEX);
  if (index < ARRAY_TEX_COORD) return GL_VERTEX_STREAM0_ZOX + static_cast<GLuint>(index - ARRAY_NORMAL);
  if (index < ARRAY_WEIGHT) return GL_TEXTURE0 + static_cast<GLuint>(index - ARRAY_TEX_COORD);
  if (index >= ARRAY_GENERIC) return static_cast<GLuint>(arrays.arrays[index].attribIndex);
  return static_cast<GLuint>(arrays.arrays[index].size);
}

void callArray(const VertexArrayState& arrays, int index, GLint i) {
  const VertexArrayDescriptor& array = arrays.arrays[index];
  const std::uint8_t* element = arrayElement(array, i);
  if (element && array.callProc) array.callProc(selectorOf(arrays, index), element);
}

bool isProgrammed(const ContextRecord* ctx) {
  return ctx->glsl.vertexShader || ctx->attribs.enables.flags[ENABLE_VERTEX_PROGRAMMABLE];
}

// Without positions there are no vertices, however many elements a program asks for.
bool makesVertices(const ContextRecord* ctx) {
  const VertexArrayState& arrays = ctx->vertex.arrays;
  const auto hasElements = [&](int index) { return arrays.arrays[index].address || arrays.arrays[index].buffer; };
  if (isProgrammed(ctx) && arrays.genericMask & 1) return hasElements(ARRAY_GENERIC);
  return arrays.enableMask & 1 && hasElements(ARRAY_VERTEX);
}

// In this order, the position last: it makes the vertex.
void callArrays(const ContextRecord* ctx, GLint i) {
  const VertexArrayState& arrays = ctx->vertex.arrays;
  const bool programmed = isProgrammed(ctx);
  if (programmed)
    for (int attribute = maxGenericAttribs - 1; attribute >= 0; attribute--)
      if (arrays.genericMask >> attribute & 1 && attribute) callArray(arrays, ARRAY_GENERIC + attribute, i);
  if (arrays.enableMask != 1) {
    constexpr int order[] = {ARRAY_NORMAL,        ARRAY_NORMAL + 1,      ARRAY_COLOR,         ARRAY_TEX_COORD,
                             ARRAY_TEX_COORD + 1, ARRAY_TEX_COORD + 2,   ARRAY_TEX_COORD + 3, ARRAY_TEX_COORD + 4,
                             ARRAY_TEX_COORD + 5, ARRAY_TEX_COORD + 6,   ARRAY_TEX_COORD + 7, ARRAY_EDGE_FLAG,
                             ARRAY_FOG_COORD,     ARRAY_SECONDARY_COLOR, ARRAY_WEIGHT,        ARRAY_VERTEX + 1};
    for (const int index : order)
      if (arrays.enableMask >> index & 1) callArray(arrays, index, i);
  }
  if (programmed && arrays.genericMask & 1) return callArray(arrays, ARRAY_GENERIC, i);
  if (arrays.enableMask & 1) callArray(arrays, ARRAY_VERTEX, i);
}

// A draw leaves the current values as they were: the chip's copies too.
class KeepCurrent {
 public:
  explicit KeepCurrent(ContextRecord* ctx) : ctx_(ctx) {
    if (ctx->chip.updateDeferredState) ctx->chip.updateDeferredState(ctx);
    saved_ = ctx->attribs.current;
  }
  ~KeepCurrent() {
    if (ctx_->chip.updateDeferredState) ctx_->chip.updateDeferredState(ctx_);
    ctx_->attribs.current = saved_;
    if (!ctx_->path.softwareTransform && ctx_->options.hardwareTransform) markGroup(ctx_, DIRTY_CURRENT);
  }

 private:
  ContextRecord* ctx_;
  CurrentAttributes saved_;
};

template <class Index>
void replay(ContextRecord* ctx, GLenum mode, GLsizei count, Index index) {
  const KeepCurrent keep(ctx);
  __glMapVertexBufferObjects(ctx);
  ctx->dispatch.immediateDispatch.Begin(mode);
  for (GLsizei i = 0; i < count; i++) callArrays(ctx, index(i));
  ctx->dispatch.immediateDispatch.End();
  __glUnmapVertexBufferObjects(ctx);
}

void replayIndexed(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices) {
  switch (type) {
    case GL_UNSIGNED_BYTE:
      return replay(ctx, mode, count, [=](GLsizei i) -> GLint { return static_cast<const GLubyte*>(indices)[i]; });
    case GL_UNSIGNED_SHORT:
      return replay(ctx, mode, count, [=](GLsizei i) -> GLint { return static_cast<const GLushort*>(indices)[i]; });
    default:
      return replay(ctx, mode, count,
                    [=](GLsizei i) { return static_cast<GLint>(static_cast<const GLuint*>(indices)[i]); });
  }
}

bool validType(GLenum type) { return type == GL_UNSIGNED_BYTE || type == GL_UNSIGNED_SHORT || type == GL_UNSIGNED_INT; }

bool refuse(GLenum error) { return __glSetError(error), false; }

// True: validation was due, and the call goes to whoever is in the table now.
bool validateFirst(ContextRecord* ctx) {
  if (!ctx->dirty.validateNeeded) return false;
  ctx->dirty.validateNeeded = 0;
  ctx->procs.validate(ctx);
  return true;
}

// The application has such a buffer mapped.
bool readsMappedBuffer(const ContextRecord* ctx) {
  const VertexArrayState& arrays = ctx->vertex.arrays;
  for (int i = 0; i < ARRAY_COUNT; i++) {
    const VertexArrayDescriptor& array = arrays.arrays[i];
    const bool enabled = i < ARRAY_VARIANT ? arrays.enableMask >> i & 1
                                           : i >= ARRAY_GENERIC && arrays.genericMask >> (i - ARRAY_GENERIC) & 1;
    if (enabled && array.buffer && array.buffer->mapped) return true;
  }
  return false;
}

bool mayDraw(const ContextRecord* ctx, GLenum mode, GLsizei count) {
  if (count < 0) return refuse(GL_INVALID_VALUE);
  if (mode > GL_POLYGON) return refuse(GL_INVALID_ENUM);
  if (readsMappedBuffer(ctx)) return refuse(GL_INVALID_OPERATION);
  return count > 0 && makesVertices(ctx);
}

void drawElementArray(ContextRecord* ctx, GLenum mode, GLsizei count) {
  VertexArrayDescriptor& elements = ctx->vertex.arrays.arrays[ARRAY_ELEMENT];
  if (!mayDraw(ctx, mode, count)) return;
  const void* indices = __glMapVertexBufferObject(ctx, &elements);
  if (!indices || !elements.stride) return __glSetError(GL_INVALID_OPERATION);
  replayIndexed(ctx, mode, count, elements.type, indices);
  __glUnmapVertexBufferObject(ctx, &elements);
}

}  // namespace

extern "C" {

void __glim_ArrayElement(GLint i) {
  ContextRecord* ctx = currentContext();
  __glMapVertexBufferObjects(ctx);
  callArrays(ctx, i);
  __glUnmapVertexBufferObjects(ctx);
}

void __glim_DrawArrays(GLenum mode, GLint first, GLsizei count) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (validateFirst(ctx)) {
    ctx->procs.applyColor(ctx);
    if (ctx->dispatch.currentDispatch->DrawArrays != __glim_DrawArrays)
      return ctx->dispatch.currentDispatch->DrawArrays(mode, first, count);
  }
  if (first < 0) return __glSetError(GL_INVALID_VALUE);
  if (mayDraw(ctx, mode, count)) replay(ctx, mode, count, [first](GLsizei i) { return first + i; });
}

void __glim_DrawElements(GLenum mode, GLsizei count, GLenum type, const void* indices) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (validateFirst(ctx) && ctx->dispatch.currentDispatch->DrawElements != __glim_DrawElements)
    return ctx->dispatch.currentDispatch->DrawElements(mode, count, type, indices);
  if (!mayDraw(ctx, mode, count)) return;
  if (!validType(type)) return __glSetError(GL_INVALID_ENUM);
  const void* read = elementIndices(ctx, indices, count, type);
  if (read) replayIndexed(ctx, mode, count, type, read);
  __glUnmapVboElementArrayIndices(ctx);
}

void __glim_DrawRangeElementsEXT(GLenum mode, GLuint start, GLuint end, GLsizei count, GLenum type,
                                 const void* indices) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (end < start) return __glSetError(GL_INVALID_VALUE);
  ctx->dispatch.currentDispatch->DrawElements(mode, count, type, indices);
}
void __glim_DrawRangeElements(GLenum mode, GLuint start, GLuint end, GLsizei count, GLenum type, const void* indices) {
  __glim_DrawRangeElementsEXT(mode, start, end, count, type, indices);
}

void __glim_MultiDrawArraysEXT(GLenum mode, const GLint* first, const GLsizei* count, GLsizei primcount) {
  if (primcount < 0) return __glSetError(GL_INVALID_VALUE);
  if (primcount == 0) return;
  if (mode > GL_POLYGON) return __glSetError(GL_INVALID_ENUM);
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  for (GLsizei i = 0; i < primcount; i++)
    if (count[i] > 0) ctx->dispatch.immediateDispatch.DrawArrays(mode, first[i], count[i]);
}

void __glim_MultiDrawElementsEXT(GLenum mode, const GLsizei* count, GLenum type, const void* const* indices,
                                 GLsizei primcount) {
  if (primcount < 0) return __glSetError(GL_INVALID_VALUE);
  if (primcount == 0) return;
  if (mode > GL_POLYGON || !validType(type)) return __glSetError(GL_INVALID_ENUM);
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  for (GLsizei i = 0; i < primcount; i++)
    if (count[i] > 0) ctx->dispatch.immediateDispatch.DrawElements(mode, count[i], type, indices[i]);
}

void __glim_DrawElementArrayZOX(GLenum mode, GLsizei count) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (!(ctx->vertex.arrays.enableMask >> ARRAY_ELEMENT & 1)) return __glSetError(GL_INVALID_OPERATION);
  validateFirst(ctx);
  drawElementArray(ctx, mode, count);
}

void __glim_DrawRangeElementArrayZOX(GLenum mode, GLuint start, GLuint end, GLsizei count) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  validateFirst(ctx);
  if (!(ctx->vertex.arrays.enableMask >> ARRAY_ELEMENT & 1)) return __glim_DrawArrays(mode, 0, count);
  if (end < start) return __glSetError(GL_INVALID_VALUE);
  drawElementArray(ctx, mode, count);
}
}
