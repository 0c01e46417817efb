// Arrays and indices in buffer objects, as the processor reads them.
#pragma once

#include <optional>

#include "client/context/state/buffer_references.h"
#include "client/context/vertex/arrays.h"
#include "client/context/vertex/index_types.h"

// The buffers' memory may not be taken away or mapped between a look at them and the end of the draw.
class BuffersInUse {
 public:
  enum Reader { nobody, processor, chip };
  // For the processor alone there is nothing to guard as long as no other context shares the buffers.
  explicit BuffersInUse(ContextRecord* ctx, Reader reader = processor)
      : sharing_(ctx->misc.sharing), alone_(reader == processor && sharing_.beginAlone()) {
    if (reader != nobody && !alone_) lock_.emplace(ctx);
  }
  ~BuffersInUse() {
    if (alone_) sharing_.endAlone();
  }
  BuffersInUse(const BuffersInUse&) = delete;
  BuffersInUse& operator=(const BuffersInUse&) = delete;

 private:
  ObjectSharing& sharing_;
  bool alone_;
  std::optional<SharedBuffersLock> lock_;
};

extern "C" {
// Where the array's data lies for the chip and, when there is a copy, for the processor.
void __glSetupVertexBufferObjectPointer(ContextRecord* ctx, VertexArrayDescriptor* array, ObjectBuffer* buffer);
// Null: there is no memory to read.
const void* __glMapVertexBufferObject(ContextRecord* ctx, VertexArrayDescriptor* array);
void __glUnmapVertexBufferObject(ContextRecord* ctx, VertexArrayDescriptor* array);
void __glMapVboElementArrayIndices(ContextRecord* ctx);
void __glUnmapVboElementArrayIndices(ContextRecord* ctx);
void __glMapVertexBufferObjects(ContextRecord* ctx);
void __glUnmapVertexBufferObjects(ContextRecord* ctx);
}

inline bool isArrayOn(const VertexArrayState& arrays, int index) {
  return index >= ARRAY_GENERIC   ? arrays.genericMask >> (index - ARRAY_GENERIC) & 1
         : index >= ARRAY_VARIANT ? arrays.variantMask >> (index - ARRAY_VARIANT) & 1
                                  : arrays.enableMask >> index & 1;
}

// Of an array that is mapped; null when the buffer ends before them.
const std::uint8_t* arrayBytes(const VertexArrayDescriptor& array, std::int64_t offset, std::int64_t count);
const std::uint8_t* arrayElement(const VertexArrayDescriptor& array, GLint i);
// The indices of a draw; in an element buffer the pointer is an offset. Null: there is nothing to read, and after
// GL_INVALID_OPERATION when the buffer has not so many.
const void* elementIndices(ContextRecord* ctx, const void* indices, GLsizei count, GLenum type);
// Likewise of the array of indices that is a client array like the others, from `offset` bytes on.
const void* elementArrayIndices(ContextRecord* ctx, GLuint offset, GLsizei count);
