// Holds the hardware lock while objects are read that other contexts may change; costs a test when nobody shares them.
#pragma once

#include "client/core/context.h"
#include "client/core/optional.h"
#include "client/entry/locks.h"

OPTIONAL(tnxX11GLDRMLock)
OPTIONAL(tnxX11GLDRMUnlock)

class SharedObjects {
 public:
  explicit SharedObjects(ContextRecord* ctx) : ctx_(ctx->misc.sharing ? ctx : nullptr) {
    if (ctx_) callOptional(tnxX11GLDRMLock, ctx_);
  }
  ~SharedObjects() {
    if (ctx_) callOptional(tnxX11GLDRMUnlock, ctx_);
  }
  SharedObjects(const SharedObjects&) = delete;
  SharedObjects& operator=(const SharedObjects&) = delete;

 private:
  ContextRecord* ctx_;
};
