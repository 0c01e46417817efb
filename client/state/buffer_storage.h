// The memory of a buffer object: the chip's, system memory, or both. The caller holds the lock of the shared buffers.
#pragma once

#include "client/context/state/buffer_references.h"

// Keeps the buffer's video memory where it is: without, another thread may take it away at any moment. False: the
// buffer has none.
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

// Do `count` bytes at `offset` lie in a store of this size?
constexpr bool liesWithin(std::int64_t size, std::int64_t offset, std::int64_t count) {
  return offset >= 0 && count >= 0 && offset <= size && count <= size - offset;
}

// A buffer without a name, or null.
ObjectBuffer* newBuffer(ContextRecord* ctx);
void readBuffer(ContextRecord* ctx, ObjectBuffer* buffer, void* out, std::int32_t count, std::int32_t offset);
// New storage is about to replace the old: what was written through the mapping is lost.
void dropMapping(ContextRecord* ctx, ObjectBuffer* buffer);
void freeStorage(ContextRecord* ctx, ObjectBuffer* buffer);
void* mappedAddress(ContextRecord* ctx, const ObjectBuffer* buffer);
// A buffer that the processor would write where the chip's memory is slow to reach gets a copy for it. False: no
// memory.
bool prepareMapping(ContextRecord* ctx, ObjectBuffer* buffer);
// Whatever is known of the buffer's data no longer holds.
void noteNewContents(ObjectBuffer* buffer);
