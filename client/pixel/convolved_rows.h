// Takes the rows of an image through its procedures when one of them may be a convolution: that gives its first row
// only after a few have gone in, and its last ones after the image has ended.
#pragma once

#include "client/pixel/span_rows.h"

class ConvolvedRows {
 public:
  ConvolvedRows(ContextRecord* ctx, PixelSpanInfo* info) : ctx_(ctx), info_(info) {
    if (!info->convolutionFilter) return;
    const auto count = static_cast<std::size_t>(info->convolutionFilter->height);
    const std::size_t floats = static_cast<std::size_t>(info->width < 1 ? 1 : info->width) * 4;
    memory_ = static_cast<float*>(ctx->imports.calloc(count * floats, sizeof(float)));
    if (!memory_) __glSetError(GL_OUT_OF_MEMORY);
    for (std::size_t i = 0; memory_ && i < count; ++i) info->convolutionRowBuffers[i] = memory_ + i * floats;
  }
  ~ConvolvedRows() {
    if (memory_) ctx_->imports.free(memory_);
  }
  ConvolvedRows(const ConvolvedRows&) = delete;
  ConvolvedRows& operator=(const ConvolvedRows&) = delete;

  explicit operator bool() const { return memory_ || !convolves(); }  // false: GL_OUT_OF_MEMORY
  bool convolves() const { return info_->convolutionFilter; }
  int count() const { return info_->height + (convolves() ? info_->convolutionExtraRows : 0); }
  bool givesRow(int i) const { return !convolves() || i >= info_->convolutionSkipRows; }

  // What comes out when row i goes in. Beyond the image's end no row goes in, and an image lower than the filter
  // reaches gives nothing for some time either.
  const void* run(SpanRows& rows, int i, const void* row, void* out = nullptr) {
    if (!convolves()) return rows.run(row, out);
    info_->convolutionRow = i;
    if (i >= info_->height) return givesRow(i) ? rows.run(rows.first(), out, info_->convolutionStage) : nullptr;
    return givesRow(i) ? rows.run(row, out) : rows.run(row, nullptr, 0, info_->convolutionStage + 1);
  }

 private:
  ContextRecord* ctx_;
  PixelSpanInfo* info_;
  float* memory_ = nullptr;
};
