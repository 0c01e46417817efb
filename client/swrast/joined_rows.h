// The rows of a small triangle are textured together: each by itself is too short for what a texture asks first.
#pragma once

#include "client/swrast/span_progress.h"

class JoinedRows {
 public:
  // Before a triangle's first row, when the changes from pixel to pixel are known.
  explicit JoinedRows(ContextRecord* ctx);
  ~JoinedRows() { finish(); }
  JoinedRows(const JoinedRows&) = delete;
  JoinedRows& operator=(const JoinedRows&) = delete;

  // Draws the span that is set up, or begins to.
  void run();

 private:
  static constexpr int mostFragments = 256, mostRows = 64;
  static constexpr int longest = 32;  // the fragments of a mask word
  // A row that waits for its texture: what the span's record says of it, and where its colours begin.
  struct Row {
    int x, y, length, first;
    bool stippled;
    std::uint32_t mask;
    float w, fog;
    std::int64_t z;
  };

  void begin();
  void finish();
  Row spanAsRow(bool stippled) const;
  void setSpan(const Row& row);
  void finishRows();

  ContextRecord* ctx_;
  SpanRecord& span_;
  int textureStage_ = -1, unit_ = 0, rowCount_ = 0, used_ = 0;  // -1: every row is drawn by itself
  Row rows_[mostRows];
  float coordinates_[mostFragments + 4][4];
};
