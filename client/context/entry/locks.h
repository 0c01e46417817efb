// The driver's locks, outermost first: the process, the shared buffers, the lists, the hardware, the drawables. No path
// takes an earlier one while it holds a later one, and no X request is sent while the hardware lock is held: the
// server may be waiting for it.
#pragma once

#include <cstdint>

#include "client/core/forward.h"

extern "C" {
// Recursive, for the calling thread.
void tnxX11AquireProcessSpinlock();
void tnxX11ReleaseProcessSpinlock();

// The chip, the ring and all shared objects. Taking it with a drawable brings the drawable up to date.
void tnxX11GLDRMLock(ContextRecord* ctx);
void tnxX11GLDRMUnlock(ContextRecord* ctx);
void tnxX11DRMLockScreen(ScreenPrivate* screen, DrawablePrivate* drawable);
void tnxX11DRMUnlockScreen(ScreenPrivate* screen);
void tnxX11DRMLock(ScreenPrivate* screen, std::uint32_t id, DrawablePrivate* drawable);
void tnxX11DRMUnlock(ScreenPrivate* screen, std::uint32_t id);
int tnxX11HWLock(ScreenPrivate* screen, std::uint32_t id, DrawablePrivate* drawable);
void tnxX11HWUnlock(ScreenPrivate* screen, std::uint32_t id);

// Without a lock a draw would go by the size that the window had at the last one. Cheap while it has not changed.
void followWindow(ContextRecord* ctx);
// Programs resize their window and draw at once. A viewport that does not end where the window does is a sign of it:
// then the server does first what it was asked for. Else the picture would begin in one size and end in another.
void awaitWindowSize(ContextRecord* ctx, std::int64_t right, std::int64_t top);
// After a lock: the context follows its drawable's new size.
void tnxX11TakeInDrawableChange(DRIContextNode* node);

int tnxX11ValidateDrawable(DrawablePrivate* drawable);
int tnxX11UpdateDrawableInfo(DrawablePrivate* drawable);
}

class ProcessLockGuard {
 public:
  ProcessLockGuard() { tnxX11AquireProcessSpinlock(); }
  ~ProcessLockGuard() { tnxX11ReleaseProcessSpinlock(); }
  ProcessLockGuard(const ProcessLockGuard&) = delete;
  ProcessLockGuard& operator=(const ProcessLockGuard&) = delete;
};

class HardwareLockGuard {
 public:
  explicit HardwareLockGuard(ContextRecord* ctx) : ctx_(ctx) { tnxX11GLDRMLock(ctx_); }
  ~HardwareLockGuard() { tnxX11GLDRMUnlock(ctx_); }
  HardwareLockGuard(const HardwareLockGuard&) = delete;
  HardwareLockGuard& operator=(const HardwareLockGuard&) = delete;

 private:
  ContextRecord* ctx_;
};
