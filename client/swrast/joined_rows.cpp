#include "client/swrast/joined_rows.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "client/context/swrast/raster_procs.h"
#include "client/swrast/textured_units.h"
#include "client/texture/texture_spans.h"

namespace {

// The arrays of colours from one of their fragments on.
class ArraysFrom {
 public:
  ArraysFrom(SpanArrays& arrays, int first)
      : arrays_(arrays),
        color_(arrays.colorArray),
        secondary_(arrays.secondaryArray),
        drawn_(arrays.drawColorArrays[0]) {
    arrays.colorArray += first, arrays.secondaryArray += first, arrays.drawColorArrays[0] += first;
  }
  ~ArraysFrom() {
    arrays_.colorArray = color_, arrays_.secondaryArray = secondary_, arrays_.drawColorArrays[0] = drawn_;
  }
  ArraysFrom(const ArraysFrom&) = delete;
  ArraysFrom& operator=(const ArraysFrom&) = delete;

 private:
  SpanArrays& arrays_;
  float (*const color_)[4];
  float (*const secondary_)[4];
  float (*const drawn_)[4];
};

}  // namespace

JoinedRows::JoinedRows(ContextRecord* ctx) : ctx_(ctx), span_(ctx->soft.span) {
  const ContextProcTable& procs = ctx->procs;
  const auto& buffers = procs.drawBufferRecord;
  const std::uint32_t units = texturedUnits(procs.raster);
  if (!std::has_single_bit(units) || buffers[1] || buffers[2] || buffers[3] || procs.span.runSpan != __glProcessSpan)
    return;
  unit_ = std::countr_zero(units);
  if (!texturesRowsTogether(ctx, unit_)) return;
  const auto* const stages = procs.span.stages;
  const auto* const end = stages + procs.span.stageCount;
  const auto* const stage = std::find(stages, end, StageProc{__glMultiTextureSpan});
  if (stage == end) return;
  textureStage_ = static_cast<int>(stage - stages);
}

void JoinedRows::run() {
  if (textureStage_ < 0) {
    ctx_->procs.span.runSpan(ctx_);
  } else if (span_.length > longest) {
    finish();
    ctx_->procs.span.runSpan(ctx_);
  } else {
    if (rowCount_ == mostRows || used_ + span_.length > mostFragments) finish();
    begin();
  }
}

JoinedRows::Row JoinedRows::spanAsRow(bool stippled) const {
  return {span_.x,       span_.y,         span_.length, used_, stippled, span_.maskWords[0],
          span_.start.w, span_.start.fog, span_.zStart};
}

void JoinedRows::setSpan(const Row& row) {
  span_.x = row.x, span_.y = row.y, span_.length = row.length;
  span_.maskWords[0] = row.mask;
  span_.start.w = row.w, span_.start.fog = row.fog, span_.zStart = row.z;
}

// The stages before the texture.
void JoinedRows::begin() {
  SpanProgress progress;
  {
    const ArraysFrom arrays(span_, used_);
    progress = runStages(ctx_, {}, textureStage_);
  }
  if (progress.over) return;
  rows_[rowCount_++] = spanAsRow(progress.stippled);
  const __m128 step = _mm_loadu_ps(span_.xStep.texture[unit_]);
  __m128 value = _mm_loadu_ps(span_.start.texture[unit_]);
  for (int i = 0; i < span_.length; ++i, value = _mm_add_ps(value, step)) _mm_storeu_ps(coordinates_[used_ + i], value);
  used_ += span_.length;
}

void JoinedRows::finish() {
  if (!rowCount_) return;
  const Row next = spanAsRow(false);  // the triangle goes on from there
  finishRows();
  setSpan(next);
  rowCount_ = used_ = 0;
}

// The texture, and for each row the stages behind it.
void JoinedRows::finishRows() {
  int left = rows_[0].x, right = left;
  for (int i = 0; i < rowCount_; ++i)
    left = std::min(left, rows_[i].x), right = std::max(right, rows_[i].x + rows_[i].length);
  const RowsBox box{left - rows_[0].x, right - left, rows_[rowCount_ - 1].y - rows_[0].y + 1};
  std::int32_t& active = ctx_->attribs.texture.activeUnit;  // the procedures look there for their unit
  const std::int32_t before = std::exchange(active, unit_);
  textureRows(ctx_, unit_, box, coordinates_, used_, span_.colorArray, span_.drawColorArrays[0]);
  active = before;
  for (int i = 0; i < rowCount_; ++i) {
    setSpan(rows_[i]);
    const ArraysFrom arrays(span_, rows_[i].first);
    runStages(ctx_, {textureStage_ + 1, rows_[i].stippled, false}, ctx_->procs.span.stageCount);
  }
}
