#include "client/context/vertex/buffer_mapping.h"

#include <utility>

#include "client/context/context.h"
#include "client/context/state/errors.h"
#include "client/context/vertex/array_formats.h"

namespace {

// Maps read-only, so that nothing has to be uploaded afterwards. The access that the program has requested stays as it
// is.
const std::uint8_t* mapForReading(ContextRecord* ctx, ObjectBuffer* buffer) {
  const GLenum access = std::exchange(buffer->access, GL_READ_ONLY);
  const void* const data = __glMapObjectBuffer(ctx, buffer);
  buffer->access = access;
  return static_cast<const std::uint8_t*>(data);
}

std::int64_t endOf(const ObjectBuffer* buffer) { return static_cast<std::int64_t>(buffer->size); }

// Element 0 can lie outside of the buffer, where an offset may wrap around. Elements are checked when they are read.
const std::uint8_t* atOffset(const void* start, std::uintptr_t offset) {
  return reinterpret_cast<const std::uint8_t*>(reinterpret_cast<std::uintptr_t>(start) + offset);
}

}  // namespace

const std::uint8_t* arrayBytes(const VertexArrayDescriptor& array, std::int64_t offset, std::int64_t count) {
  if (!array.address) return nullptr;
  if (array.buffer && array.buffer->name) {
    // Unsigned, so that offsets of any size cannot overflow: a start before the buffer is beyond its end.
    const std::uint64_t start = array.bufferOffset + static_cast<std::uint64_t>(offset);
    const auto bytes = static_cast<std::uint64_t>(count), end = static_cast<std::uint64_t>(endOf(array.buffer));
    if (bytes > end || start > end - bytes) return nullptr;
  }
  return atOffset(array.address, static_cast<std::uintptr_t>(offset));
}

const std::uint8_t* arrayElement(const VertexArrayDescriptor& array, GLint i) {
  const int component = array.type >= GL_BYTE && array.type <= GL_DOUBLE ? __vaTypeSize[array.type - GL_BYTE] : 1;
  return arrayBytes(array, std::int64_t{i} * array.stride, std::int64_t{component} * array.size);
}

const void* elementIndices(ContextRecord* ctx, const void* indices, GLsizei count, GLenum type) {
  ObjectBuffer* const elements = ctx->vertex.arrays.bufferBindings[BUFFER_ELEMENT];
  if (!elements || !elements->name) return indices;
  const std::uint64_t size = std::uint64_t(count) * __vaTypeSize[type - GL_BYTE];
  const auto offset = reinterpret_cast<std::uintptr_t>(indices);
  const auto end = static_cast<std::uint64_t>(endOf(elements));
  if (elements->mapped || offset > end || size > end - offset) {
    __glSetError(GL_INVALID_OPERATION);
    return nullptr;
  }
  const std::uint8_t* const data = mapForReading(ctx, elements);
  return data ? data + offset : nullptr;
}

const void* elementArrayIndices(ContextRecord* ctx, GLuint offset, GLsizei count) {
  VertexArrayDescriptor& elements = ctx->vertex.arrays.arrays[ARRAY_ELEMENT];
  __glMapVertexBufferObject(ctx, &elements);
  const void* const indices =
      elements.stride ? arrayBytes(elements, offset, std::int64_t{count} * elements.stride) : nullptr;
  if (!indices) __glSetError(GL_INVALID_OPERATION);
  return indices;
}

extern "C" {

void __glSetupVertexBufferObjectPointer(ContextRecord* ctx, VertexArrayDescriptor* array, ObjectBuffer* buffer) {
  if (!buffer) return;
  if (!buffer->storage.video && !buffer->systemOnly) __glMakeObjectBufferResident(ctx, buffer);
  array->gpuAddress = 0;
  array->address = nullptr;
  if (buffer->storage.video) {
    const SurfaceAddresses addresses = ctx->imports.surfaceAddresses(buffer->storage.video);
    array->gpuAddress = addresses.gpu + static_cast<std::uint32_t>(buffer->dataOffset) +
                        static_cast<std::uint32_t>(array->bufferOffset);
  }
  if (buffer->storage.systemCopy && (!buffer->storage.video || ctx->options.keepSystemCopy))
    array->address = atOffset(buffer->storage.systemCopy + buffer->dataOffset, array->bufferOffset);
}

const void* __glMapVertexBufferObject(ContextRecord* ctx, VertexArrayDescriptor* array) {
  if (!array->buffer || !array->buffer->name) return array->address;
  const std::uint8_t* const data = mapForReading(ctx, array->buffer);
  array->address = data ? atOffset(data, array->bufferOffset) : nullptr;
  return array->address;
}

void __glUnmapVertexBufferObject(ContextRecord* ctx, VertexArrayDescriptor* array) {
  if (!array->buffer || !array->buffer->name) return;
  if (array->buffer->mapped) __glUnmapObjectBuffer(ctx, array->buffer);
  array->address = nullptr;
}

void __glMapVboElementArrayIndices(ContextRecord* ctx) {
  ObjectBuffer* elements = ctx->vertex.arrays.bufferBindings[BUFFER_ELEMENT];
  if (elements && elements->name) mapForReading(ctx, elements);
}

void __glUnmapVboElementArrayIndices(ContextRecord* ctx) {
  ObjectBuffer* elements = ctx->vertex.arrays.bufferBindings[BUFFER_ELEMENT];
  if (elements && elements->name && elements->mapped) __glUnmapObjectBuffer(ctx, elements);
}

void __glMapVertexBufferObjects(ContextRecord* ctx) {
  eachArrayInBuffer(ctx->vertex.arrays,
                    [ctx](VertexArrayDescriptor& array) { __glMapVertexBufferObject(ctx, &array); });
  __glMapVboElementArrayIndices(ctx);
}

void __glUnmapVertexBufferObjects(ContextRecord* ctx) {
  eachArrayInBuffer(ctx->vertex.arrays,
                    [ctx](VertexArrayDescriptor& array) { __glUnmapVertexBufferObject(ctx, &array); });
  __glUnmapVboElementArrayIndices(ctx);
}
}
