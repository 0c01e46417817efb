// The process lock, for creating and destroying screens, drawables and contexts. Every callback of the GL library holds
// it.
#include <pthread.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <new>

#include "client/context/entry/locks.h"
#include "client/entry/contexts/inherited_context.h"

namespace {

struct ProcessLock {
  std::recursive_mutex mutex;
  std::atomic<bool> held;
};
ProcessLock tnxX11ProcessSpinlock;
thread_local int depth;

// In a forked child, the thread that held the lock no longer exists.
void resetInChild() {
  new (&tnxX11ProcessSpinlock) ProcessLock();
  depth = 0;
  noteInheritedContext();
}

[[noreturn]] void misused(const char* message) {
  std::fputs(message, stderr);
  std::exit(-1);
}

}  // namespace

extern "C" {

void tnxX11AquireProcessSpinlock() {
  static const int registered = pthread_atfork(nullptr, nullptr, resetInChild);
  static_cast<void>(registered);
  tnxX11ProcessSpinlock.mutex.lock();
  tnxX11ProcessSpinlock.held = true;
  ++depth;
}

void tnxX11ReleaseProcessSpinlock() {
  if (!tnxX11ProcessSpinlock.held) misused("mirvo: attempt to unlock process spinlock, but its not locked\n");
  if (!depth) misused("mirvo: attempt to release process spinlock but caller is not owner\n");
  if (--depth == 0) tnxX11ProcessSpinlock.held = false;
  tnxX11ProcessSpinlock.mutex.unlock();
}

}  // extern "C"
