// The process lock, for creating and destroying screens, drawables and contexts.
#include <pthread.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

#include "client/context/entry/locks.h"
#include "client/core/lock_order.h"
#include "client/entry/contexts/inherited_context.h"
#include "client/entry/screens/later_requests.h"

namespace {

struct ProcessLock {
  std::recursive_mutex mutex;
  std::atomic<bool> held;
};
ProcessLock tnxX11ProcessSpinlock;
thread_local int depth;

struct LaterRequest {
  std::function<void()> send;
  LaterRequest* next;
};
// A plain pointer, as a thread releases its context when its other thread-local objects may be gone.
constinit thread_local LaterRequest* laterRequests = nullptr;

// In a forked child, the thread that held the lock no longer exists.
void resetInChild() {
  new (&tnxX11ProcessSpinlock) ProcessLock();
  depth = 0;
  for (unsigned& count : heldLocks) count = 0;
  noteInheritedContext();
}
// As the library is loaded: a fork that has begun in another thread would miss a later registration.
[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, resetInChild);

[[noreturn]] void misused(const char* message) {
  std::fputs(message, stderr);
  std::exit(-1);
}

}  // namespace

void sendLater(std::function<void()> send) {
  if (!depth) return send();
  LaterRequest** last = &laterRequests;
  while (*last) last = &(*last)->next;
  *last = new LaterRequest{std::move(send), nullptr};
}

extern "C" {

void tnxX11AquireProcessSpinlock() {
  checkLockOrder(Lock::process);
  tnxX11ProcessSpinlock.mutex.lock();
  tnxX11ProcessSpinlock.held = true;
  addHeldLock(Lock::process);
  ++depth;
}

void tnxX11ReleaseProcessSpinlock() {
  if (!tnxX11ProcessSpinlock.held) misused("mirvo: attempt to unlock process spinlock, but its not locked\n");
  if (!depth) misused("mirvo: attempt to release process spinlock but caller is not owner\n");
  const bool last = --depth == 0;
  if (last) tnxX11ProcessSpinlock.held = false;
  removeHeldLock(Lock::process);
  tnxX11ProcessSpinlock.mutex.unlock();
  while (last && laterRequests) {
    const LaterRequest* const request = laterRequests;
    laterRequests = request->next;
    request->send();
    delete request;
  }
}

}  // extern "C"
