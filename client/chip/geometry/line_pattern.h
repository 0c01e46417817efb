// How far a line's pattern has run, where the driver has to know it: the chip counts by itself, but only from one
// packet's begin to its end.
#pragma once

#include <cstdint>

#include "client/core/forward.h"

bool patternRuns(const ContextRecord* ctx);  // lines are drawn with a pattern that has holes

// Both as parts of the pattern: where a line begins, and how much one takes between two places in the window.
float patternBegin(const ContextRecord* ctx);
float patternTaken(const ContextRecord* ctx, const float* a, const float* b);

// What the lines between these places in clip space take. Of each line only what lies in the view counts.
class PatternRun {
 public:
  explicit PatternRun(ContextRecord* ctx) : ctx_(ctx) {}
  void add(const float (&clip)[4]);
  float taken() const { return taken_; }

 private:
  ContextRecord* ctx_;
  bool started_ = false;
  float last_[4];
  float taken_ = 0;
};
