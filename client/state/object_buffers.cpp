// The vendor's own buffer objects: calls name the buffer instead of a binding.
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/state/buffer_storage.h"

namespace {

// Null: no buffer has this name, and the GL error is set. The caller holds the lock.
ObjectBuffer* findBuffer(ContextRecord* ctx, GLuint name) {
  auto* buffer = static_cast<ObjectBuffer*>(__glNamesLookupData(ctx->objects.bufferShare->objectBufferNames, name));
  if (!buffer) __glSetError(GL_INVALID_VALUE);
  return buffer;
}

// Creates a buffer with a new name. Null: out of memory.
ObjectBuffer* createBuffer(ContextRecord* ctx, GLsizei size, GLenum usage) {
  NameArray* names = ctx->objects.bufferShare->objectBufferNames;
  ObjectBuffer* buffer = newBuffer(ctx);
  if (!buffer) return nullptr;
  buffer->usage = usage;
  GLuint name = 0;
  __glNamesGenNames(ctx, names, 1, &name);
  if (!name || !__glNamesNewData(ctx, names, name, buffer)) {
    ctx->imports.free(buffer);
    return nullptr;
  }
  if (__glCreateObjectBuffer(ctx, buffer, size, usage)) return buffer;
  __glNamesDeleteName(ctx, names, name);
  return nullptr;
}

template <class Value>
void getParameter(GLuint name, GLenum pname, Value* params) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedBuffersReadLock lock(ctx);
  const ObjectBuffer* buffer = findBuffer(ctx, name);
  if (!buffer) return;
  if (pname == GL_OBJECT_BUFFER_SIZE_ZOX)
    *params = static_cast<Value>(buffer->size);
  else if (pname == GL_OBJECT_BUFFER_USAGE_ZOX)
    *params = static_cast<Value>(buffer->usage);
  else
    __glSetError(GL_INVALID_ENUM);
}

}  // namespace

extern "C" {

GLuint __glim_NewObjectBufferZOX(GLsizei size, const void* pointer, GLenum usage) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return 0;
  if (size < 0 || (usage != GL_STATIC_ZOX && usage != GL_DYNAMIC_ZOX)) {
    __glSetError(size < 0 ? GL_INVALID_VALUE : GL_INVALID_ENUM);
    return 0;
  }
  const SharedBuffersLock lock(ctx);
  ObjectBuffer* buffer = createBuffer(ctx, size, usage);
  if (!buffer) {
    __glSetError(GL_OUT_OF_MEMORY);
    return 0;
  }
  if (pointer) __glGenericUpdateObjectBuffer(ctx, buffer, pointer, size, 0);
  return buffer->name;
}

GLboolean __glim_IsObjectBufferZOX(GLuint name) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return GL_FALSE;
  const SharedBuffersReadLock lock(ctx);
  return __glNamesLookupData(ctx->objects.bufferShare->objectBufferNames, name) != nullptr;
}

// Both values of `preserve` have the same effect.
void __glim_UpdateObjectBufferZOX(GLuint name, GLuint offset, GLsizei size, const void* pointer, GLenum preserve) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx || !name || !size) return;
  if (preserve != GL_PRESERVE_ZOX && preserve != GL_DISCARD_ZOX) {
    __glSetError(GL_INVALID_ENUM);
    return;
  }
  const SharedBuffersLock lock(ctx);
  ObjectBuffer* buffer = findBuffer(ctx, name);
  if (!buffer) return;
  if (liesWithin(buffer->size, offset, size))
    __glGenericUpdateObjectBuffer(ctx, buffer, pointer, size, static_cast<std::int32_t>(offset));
  else
    __glSetError(GL_INVALID_VALUE);
}

void __glim_GetObjectBufferfvZOX(GLuint name, GLenum pname, GLfloat* params) { getParameter(name, pname, params); }
void __glim_GetObjectBufferivZOX(GLuint name, GLenum pname, GLint* params) { getParameter(name, pname, params); }

void __glim_FreeObjectBufferZOX(GLuint name) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedBuffersLock lock(ctx);
  const ObjectBuffer* buffer = findBuffer(ctx, name);
  if (!buffer) return;
  detachBuffer(ctx, buffer);
  __glNamesDeleteName(ctx, ctx->objects.bufferShare->objectBufferNames, name);
}

void __glim_DeleteObjectBufferZOX(GLuint name) { __glim_FreeObjectBufferZOX(name); }

void* __glim_MapObjectBufferZOX(GLuint name) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return nullptr;
  const SharedBuffersLock lock(ctx);
  ObjectBuffer* buffer = findBuffer(ctx, name);
  if (!buffer) return nullptr;
  if (buffer->mapped) {
    __glSetError(GL_INVALID_OPERATION);
    return nullptr;
  }
  void* address = prepareMapping(ctx, buffer) ? __glMapObjectBuffer(ctx, buffer) : nullptr;
  if (!address) __glSetError(GL_OUT_OF_MEMORY);
  return address;
}

void __glim_UnmapObjectBufferZOX(GLuint name) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedBuffersLock lock(ctx);
  ObjectBuffer* buffer = findBuffer(ctx, name);
  if (!buffer) return;
  if (buffer->mapped)
    __glUnmapObjectBuffer(ctx, buffer);
  else
    __glSetError(GL_INVALID_OPERATION);
}

}  // extern "C"
