// Runs rows of a transfer through its procedures.
#pragma once

#include <memory>

#include "client/context/context.h"
#include "client/context/pixel/pixel_span.h"
#include "client/context/state/errors.h"

class SpanRows {
 public:
  // For rows that begin with `width` pixels and do not grow. Short ones use the context's scratch memory.
  SpanRows(ContextRecord* ctx, PixelSpanInfo* info, int width) : ctx_(ctx), info_(info), width_(width) {
    newRow();
    const std::size_t size = std::size_t(width < 1 ? 1 : width) * 4 * sizeof(float);
    for (int i = 0; i < 3; ++i) buffers_[i] = ctx->misc.scratch[i];
    if (size <= scratchSize) return;
    memory_ = ctx->imports.malloc(3 * size);
    if (!memory_) __glSetError(GL_OUT_OF_MEMORY);
    for (int i = 0; i < 3; ++i) buffers_[i] = memory_ ? static_cast<char*>(memory_) + i * size : nullptr;
  }
  ~SpanRows() {
    if (memory_) ctx_->imports.free(memory_);
  }
  SpanRows(const SpanRows&) = delete;
  SpanRows& operator=(const SpanRows&) = delete;

  explicit operator bool() const { return buffers_[0]; }  // false: GL_OUT_OF_MEMORY
  void newRow() { info_->rowWidth = width_; }             // before a row is read
  void* first() const { return buffers_[0]; }             // buffer for a row from the framebuffer

  // Returns the row after the procedures from `begin` to `end`. The last one writes to `out`, if there is one.
  const void* run(const void* row, void* out = nullptr, int begin = 0, int end = -1) {
    const int count = end < 0 ? info_->spanProcCount : end;
    newRow();
    for (int i = begin; i < count; ++i) {
      void* const target = out && i == count - 1 ? out : buffers_[row == buffers_[1] ? 2 : 1];
      info_->spanProcs[i](ctx_, info_, row, target);
      row = target;
    }
    return row;
  }

 private:
  ContextRecord* ctx_;
  PixelSpanInfo* info_;
  const int width_;
  void* buffers_[3];
  void* memory_ = nullptr;
};
