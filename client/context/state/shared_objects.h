// While it lives, no other context changes or frees the objects that the context has. Costs little when they are not
// shared.
#pragma once

#include "client/context/context.h"
#include "client/context/entry/locks.h"

class SharedObjects {
 public:
  explicit SharedObjects(ContextRecord* ctx) : ctx_(ctx), alone_(ctx->misc.sharing.beginAlone()) {
    if (!alone_) tnxX11GLDRMLock(ctx);
  }
  ~SharedObjects() { alone_ ? ctx_->misc.sharing.endAlone() : tnxX11GLDRMUnlock(ctx_); }
  SharedObjects(const SharedObjects&) = delete;
  SharedObjects& operator=(const SharedObjects&) = delete;

 private:
  ContextRecord* ctx_;
  bool alone_;
};
