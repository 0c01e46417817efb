// Hardware lock for code that frees or reads the chip's memory. Waits for all earlier submissions first, so that waits
// under the lock are short.
#pragma once

#include <optional>

#include "client/context/context.h"
#include "client/context/entry/locks.h"
#include "client/entry/screens/screen.h"
#include "client/entry/submission/device_wait.h"
#include "client/entry/submission/drm_ring.h"

class SettledLock {
 public:
  explicit SettledLock(ScreenPrivate* screen) : screen_(screen) {
    settle(screen->connection);
    tnxX11DRMLockScreen(screen, nullptr);
  }
  explicit SettledLock(ContextRecord* ctx) : ctx_(ctx) {
    settle(ctx->entry.qs->connection);
    tnxX11GLDRMLock(ctx);
  }
  ~SettledLock() { ctx_ ? tnxX11GLDRMUnlock(ctx_) : tnxX11DRMUnlockScreen(screen_); }
  SettledLock(const SettledLock&) = delete;
  SettledLock& operator=(const SettledLock&) = delete;

 private:
  // Under another hardware lock it is too late to wait: the outer one must be a SettledLock.
  void settle(DRMConnection* connection) {
    if (holdsHardwareLock()) return;
    waitUntilCompleted(connection, lastIssued(connection));
    little_.emplace();
  }

  ScreenPrivate* screen_ = nullptr;
  ContextRecord* ctx_ = nullptr;
  std::optional<LockedWait> little_;
};
