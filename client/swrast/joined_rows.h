// The rows of a small triangle are drawn together: each by itself is too short for what a stage asks first. They wait
// until the triangle ends. Then all are tested, those of which something is seen are shaded, textured and stored.
#pragma once

#include <emmintrin.h>

#include "client/context/entry/buffer_record.h"
#include "client/swrast/span_progress.h"

class JoinedRows {
 public:
  // Before a triangle's first row, when the changes from pixel to pixel are known.
  explicit JoinedRows(ContextRecord* ctx);
  ~JoinedRows() { finish(); }
  JoinedRows(const JoinedRows&) = delete;
  JoinedRows& operator=(const JoinedRows&) = delete;

  // Draws the pixels from `x` on, whose values the span's record has, or lets them wait.
  void draw(int x, int y, int length);

 private:
  static constexpr int mostRows = 64, mostFragments = 256;
  static constexpr int longest = 32;  // the fragments of a mask word
  // What the span's record says of a row, and where its colours begin.
  struct Row {
    int x, y, length, first;
    std::uint32_t mask;
    std::int64_t z;
    __m128 wAndFog, colour, secondaryColour, texture;
  };

  void finish();
  void setSpan(const Row& row);
  // These work on the rows whose numbers stand in `living_`.
  void testDepths();
  void runTests();
  void shade();
  void texture();
  void store();
  void runLastStages();

  ContextRecord* ctx_;
  SpanRecord& span_;
  int shadeStage_, textureStage_ = -1;   // -1: every row is drawn by itself
  int unit_;                             // -1: there is no texture
  int left_, right_;                     // rows that reach out of there are drawn by themselves
  bool testsDepthsAlone_, storesAlone_;  // there are no other stages before the shading and behind the texture
  int rowCount_ = 0, fragmentCount_ = 0, livingCount_;
  int living_[mostRows];
  DepthRow depths_[mostRows];  // where they are tested alone
  Row rows_[mostRows];
  float coordinates_[mostFragments + 4][4];
};
