// The kernel's locks, counters and wait queues.
#include <condition_variable>
#include <mutex>
#include <new>

#include "kernel/kernel_device.h"
#include "platform/kernel/semaphore.h"

// Not the standard library's semaphore: the one of GCC 12 can miss a release.
struct KeSemaphore {
  std::mutex lock;
  std::condition_variable released;
  bool taken = false;
};

struct KeWaitQueue {
  std::mutex lock;
  std::condition_variable wake;
};

namespace {

// One set, as there is one device. Threads may sleep while they hold any of these locks.
std::mutex spinLocks[5];
KeSemaphore structSemaphores[2];
std::recursive_mutex kernelLock;

std::atomic_ref<std::int32_t> value(KeAtomic* atomic) {
  return std::atomic_ref<std::int32_t>(const_cast<std::int32_t&>(atomic->value));
}

}  // namespace

KeSemaphore* machine::newSemaphore() { return new KeSemaphore; }
void machine::deleteSemaphore(KeSemaphore* semaphore) { delete semaphore; }

extern "C" {

void __ke_spin_lock(KernelDriverInfo*, int lock) { spinLocks[lock].lock(); }
void __ke_spin_unlock(KernelDriverInfo*, int lock) { spinLocks[lock].unlock(); }
void __ke_lock_kernel() { kernelLock.lock(); }
void __ke_unlock_kernel() { kernelLock.unlock(); }
void __ke_down(KeSemaphore* semaphore) {
  std::unique_lock guard(semaphore->lock);
  semaphore->released.wait(guard, [&] { return !semaphore->taken; });
  semaphore->taken = true;
}
void __ke_up(KeSemaphore* semaphore) {
  std::lock_guard guard(semaphore->lock);
  semaphore->taken = false;
  semaphore->released.notify_one();
}
void __ke_down_struct_sem(KernelDriverInfo*, int semaphore) { __ke_down(&structSemaphores[semaphore]); }
void __ke_up_struct_sem(KernelDriverInfo*, int semaphore) { __ke_up(&structSemaphores[semaphore]); }

int __ke_atomic_read(KeAtomic* atomic) { return value(atomic).load(); }
void __ke_atomic_set(KeAtomic* atomic, int to) { value(atomic).store(to); }
void __ke_atomic_inc(KeAtomic* atomic) { value(atomic)++; }
void __ke_atomic_dec(KeAtomic* atomic) { value(atomic)--; }
void __ke_atomic_add(int amount, KeAtomic* atomic) { value(atomic) += amount; }
void __ke_atomic_sub(int amount, KeAtomic* atomic) { value(atomic) -= amount; }

KeWaitQueue* __ke_alloc_wait_queue_head_struct() { return new (std::nothrow) KeWaitQueue; }
void __ke_free_wait_queue_head_struct(KeWaitQueue* queue) { delete queue; }
void __ke_wake_up_interruptible(KeWaitQueue* queue) {
  std::lock_guard guard(queue->lock);
  queue->wake.notify_all();
}
}
