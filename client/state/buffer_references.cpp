#include "client/context/state/buffer_references.h"

#include <thread>

constexpr std::uint32_t writer = 0x80000000;
static thread_local const std::atomic<std::uint32_t>* heldWord;  // one at a time

static bool isCounted(const ObjectBuffer* buffer) { return buffer && buffer->name; }

static std::atomic<std::uint32_t>* lockWord(const ContextRecord* ctx) {
  const BufferObjectShare* share = ctx->objects.bufferShare;
  return share && !ctx->objects.bufferLocks ? share->lock : nullptr;
}

// The holder may be waiting for a processor.
template <class Condition>
static void spinUntil(Condition condition) {
  for (int spins = 0; !condition(); ++spins)
    if (spins >= 100) std::this_thread::yield();
}

SharedBuffersLock::SharedBuffersLock(ContextRecord* ctx) : ctx_(ctx), word_(lockWord(ctx)) {
  ctx->objects.bufferLocks++;
  if (!word_) return;
  spinUntil([this] { return !(word_->fetch_or(writer, std::memory_order_acquire) & writer); });
  spinUntil([this] { return word_->load(std::memory_order_acquire) == writer; });  // the readers leave
  heldWord = word_;
}

SharedBuffersLock::SharedBuffersLock(ContextRecord* ctx, std::try_to_lock_t) : ctx_(ctx), word_(lockWord(ctx)) {
  std::uint32_t nobody = 0;
  held_ = !word_ || word_->compare_exchange_strong(nobody, writer, std::memory_order_acquire);
  if (!held_) return;
  ctx->objects.bufferLocks++;
  if (word_) heldWord = word_;
}

SharedBuffersLock::~SharedBuffersLock() {
  if (!held_) return;
  ctx_->objects.bufferLocks--;
  if (!word_) return;
  heldWord = nullptr;
  word_->store(0, std::memory_order_release);
}

bool holdsBuffersLock(const ContextRecord* ctx) {
  return ctx->objects.bufferShare && ctx->objects.bufferShare->lock == heldWord;
}

SharedBuffersReadLock::SharedBuffersReadLock(ContextRecord* ctx) : word_(lockWord(ctx)) {
  if (!word_) return;
  spinUntil([this] {
    std::uint32_t readers = word_->load(std::memory_order_relaxed) & ~writer;
    return word_->compare_exchange_weak(readers, readers + 1, std::memory_order_acquire);
  });
}

SharedBuffersReadLock::~SharedBuffersReadLock() {
  if (word_) word_->fetch_sub(1, std::memory_order_release);
}

void holdBuffer(ObjectBuffer* buffer) {
  if (isCounted(buffer)) ++buffer->refCount;
}

void releaseBuffer(ContextRecord* ctx, ObjectBuffer* buffer) {
  if (isCounted(buffer)) __glNamesUnlockData(ctx, buffer);
}

bool isDeletedBuffer(const ObjectBuffer* buffer) {
  return isCounted(buffer) &&
         std::atomic_ref(const_cast<ObjectBuffer*>(buffer)->deleted).load(std::memory_order_relaxed);
}
