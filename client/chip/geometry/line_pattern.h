// Position in the stipple pattern of lines that continue in another packet: the chip itself counts only from a packet's
// begin to its end.
#pragma once

#include <cstdint>

#include "client/core/forward.h"

bool linesAreStippled(const ContextRecord* ctx);

// Fractions of the pattern's length: where a new line starts, and how far one advances between two window positions.
float patternBegin(const ContextRecord* ctx);
float patternAdvance(const ContextRecord* ctx, const float* a, const float* b);

// Pattern advance along a line strip through these clip-space positions. Only lines inside the view volume count.
class PatternAdvance {
 public:
  explicit PatternAdvance(ContextRecord* ctx) : ctx_(ctx) {}
  void add(const float (&clip)[4]);
  float taken() const { return taken_; }

 private:
  ContextRecord* ctx_;
  bool started_ = false;
  float last_[4];
  float taken_ = 0;
};
