// Scope for internal draws that need a submission of their own: those before and after it run for the window's clip
// rectangles, which apply to a whole submission.
#pragma once

#include <utility>

#include "client/context/context.h"
#include "client/context/entry/command_buffer.h"

enum class Clipping {
  window,
  none,  // the target is not the window, but a texture, the accumulation buffer or other memory
};

class OwnSubmission {
 public:
  OwnSubmission(ContextRecord* ctx, Clipping clipping) : ctx_(ctx) {
    __glZOXSubmitBM(ctx);
    bool& noClip = ctx->chipContext.commands.noClip;
    outer_ = std::exchange(noClip, noClip || clipping == Clipping::none);
  }
  ~OwnSubmission() {
    __glZOXSubmitBM(ctx_);
    ctx_->chipContext.commands.noClip = outer_;
  }
  OwnSubmission(const OwnSubmission&) = delete;
  OwnSubmission& operator=(const OwnSubmission&) = delete;

 private:
  ContextRecord* ctx_;
  bool outer_;
};
