// Whoever names a buffer object holds a reference on it: the name itself, bindings, vertex arrays, saved client state.
// A deleted buffer lives until the last one lets go. All of this happens under the lock of the contexts that share the
// buffers.
#pragma once

#include "client/core/context.h"

class SharedBuffersLock {
 public:
  explicit SharedBuffersLock(ContextRecord* ctx);
  ~SharedBuffersLock();
  SharedBuffersLock(const SharedBuffersLock&) = delete;
  SharedBuffersLock& operator=(const SharedBuffersLock&) = delete;

 private:
  std::atomic<std::uint32_t>* word_;  // null: nobody to share with
};

// None of these minds null or a context's default buffer, which nobody counts.
void holdBuffer(ObjectBuffer* buffer);
void releaseBuffer(ContextRecord* ctx, ObjectBuffer* buffer);
bool isDeletedBuffer(const ContextRecord* ctx, const ObjectBuffer* buffer);
