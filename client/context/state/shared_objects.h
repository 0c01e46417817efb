// Holds the hardware lock while objects are read that other contexts may change; costs a test when nobody shares them.
#pragma once

#include <optional>

#include "client/context/context.h"
#include "client/context/entry/locks.h"

class SharedObjects {
 public:
  explicit SharedObjects(ContextRecord* ctx) {
    if (ctx->misc.sharing) lock_.emplace(ctx);
  }

 private:
  std::optional<HardwareLockGuard> lock_;
};
