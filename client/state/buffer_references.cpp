#include "client/state/buffer_references.h"

constexpr std::uint32_t writer = 0x80000000;

static bool isCounted(const ObjectBuffer* buffer) { return buffer && buffer->name; }

SharedBuffersLock::SharedBuffersLock(ContextRecord* ctx)
    : word_(ctx->objects.bufferShare ? ctx->objects.bufferShare->lock : nullptr) {
  if (!word_) return;
  while (word_->fetch_or(writer, std::memory_order_acquire) & writer) {
  }
  while (word_->load(std::memory_order_acquire) != writer) {
  }  // the readers leave
}

SharedBuffersLock::~SharedBuffersLock() {
  if (word_) word_->store(0, std::memory_order_release);
}

void holdBuffer(ObjectBuffer* buffer) {
  if (isCounted(buffer)) ++buffer->refCount;
}

void releaseBuffer(ContextRecord* ctx, ObjectBuffer* buffer) {
  if (isCounted(buffer)) __glNamesUnlockData(ctx, buffer);
}

bool isDeletedBuffer(const ContextRecord* ctx, const ObjectBuffer* buffer) {
  if (!isCounted(buffer)) return false;
  const BufferObjectShare& share = *ctx->objects.bufferShare;
  NameArray* names = buffer->isArbBuffer ? share.bufferObjectNames : share.objectBufferNames;
  return __glNamesLookupData(names, buffer->name) != buffer;
}
