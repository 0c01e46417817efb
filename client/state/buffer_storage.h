// The memory of a buffer object: the chip's, system memory, or both. The caller holds the lock of the shared buffers.
#pragma once

#include "client/context/state/buffer_references.h"

// Prevents the eviction of the buffer's video memory, which another thread could otherwise cause at any moment. False:
// the buffer has none.
class VideoMemoryLock {
 public:
  VideoMemoryLock(ContextRecord* ctx, const ObjectBuffer* buffer);
  ~VideoMemoryLock() { release(); }
  VideoMemoryLock(const VideoMemoryLock&) = delete;
  VideoMemoryLock& operator=(const VideoMemoryLock&) = delete;
  explicit operator bool() const { return surface_; }
  ManagedSurface* surface() const { return surface_; }
  void release();

 private:
  ContextRecord* ctx_;
  ManagedSurface* surface_ = nullptr;
};

// Are `count` bytes at `offset` inside a store of this size?
constexpr bool liesWithin(std::int64_t size, std::int64_t offset, std::int64_t count) {
  return offset >= 0 && count >= 0 && offset <= size && count <= size - offset;
}

// Creates a buffer without a name. Null: out of memory.
ObjectBuffer* newBuffer(ContextRecord* ctx);
void readBuffer(ContextRecord* ctx, ObjectBuffer* buffer, void* out, std::int32_t count, std::int32_t offset);
// Called before new storage replaces the old one: data that was written through the mapping is lost.
void dropMapping(ContextRecord* ctx, ObjectBuffer* buffer);
void freeStorage(ContextRecord* ctx, ObjectBuffer* buffer);
void* mappedAddress(ContextRecord* ctx, const ObjectBuffer* buffer);
// Allocates a system copy for mapping a buffer in the chip's memory, to which CPU access is slow. False: out of memory.
bool prepareMapping(ContextRecord* ctx, ObjectBuffer* buffer);
// Gives the contents a new number: values that were derived from the old contents are invalid.
void noteNewContents(ObjectBuffer* buffer);
