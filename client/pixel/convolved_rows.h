// Runs the rows of an image through procedures that can contain a convolution. That gives its first row only after
// several input rows, and its last ones after the end of the image.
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

  // Processes input row i; the result is valid if givesRow(i). After the image's end there is no further input, and if
  // the image is lower than the filter, there can still be no result.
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
