// All that name a buffer object hold a reference on it: the name itself, bindings, vertex arrays, saved client state.
// A deleted buffer lives until the last one lets go. All of this happens under the lock of the contexts that share the
// buffers. It comes before the hardware lock: it is never taken while that one is held.
#pragma once

#include <atomic>
#include <mutex>

#include "client/context/context.h"

// Bit 31: a writer, bit 30: another waits; the rest counts readers.
struct BuffersLockWord : std::atomic<std::uint32_t> {};

// Recursive for its context.
class SharedBuffersLock {
 public:
  explicit SharedBuffersLock(ContextRecord* ctx);
  SharedBuffersLock(ContextRecord* ctx, std::try_to_lock_t);  // does not wait
  ~SharedBuffersLock();
  SharedBuffersLock(const SharedBuffersLock&) = delete;
  SharedBuffersLock& operator=(const SharedBuffersLock&) = delete;
  explicit operator bool() const { return held_; }

 private:
  ContextRecord* ctx_;
  BuffersLockWord* word_;  // null: an outer one has it, or there are no buffers
  bool held_ = true;
};

// Does this thread hold the lock of the buffers that the context, perhaps a sleeping one, shares?
bool holdsBuffersLock(const ContextRecord* ctx);

// For code that only reads: several threads can hold it at once. References must not be taken under it.
class SharedBuffersReadLock {
 public:
  explicit SharedBuffersReadLock(ContextRecord* ctx);
  ~SharedBuffersReadLock();
  SharedBuffersReadLock(const SharedBuffersReadLock&) = delete;
  SharedBuffersReadLock& operator=(const SharedBuffersReadLock&) = delete;

 private:
  BuffersLockWord* word_;
};

// None of these minds null or a context's default buffer, which has no count.
void holdBuffer(ObjectBuffer* buffer);
void releaseBuffer(ContextRecord* ctx, ObjectBuffer* buffer);
bool isDeletedBuffer(const ObjectBuffer* buffer);

// From every array and binding of the context; under the lock.
void detachBuffer(ContextRecord* ctx, const ObjectBuffer* buffer);

// Lets go of what other contexts have deleted.
void forgetDeletedBuffers(ContextRecord* ctx);
