// Runs the stages of a span: each until one has killed fragments, from then on the stippled twins.
#pragma once

#include "client/context/context.h"

struct SpanProgress {
  int stage;      // the next one
  bool stippled;  // look at the mask
  bool over;
};

inline SpanProgress runStages(ContextRecord* ctx, SpanProgress at, int end) {
  const SpanStageList& list = ctx->procs.span;
  ctx->soft.span.done = 0;
  for (; at.stage < end && !at.over; ++at.stage) {
    if (at.stippled) {
      at.over = list.stippledStages[at.stage](ctx);
    } else if (list.stages[at.stage](ctx)) {
      at.stippled = true;
      at.over = ctx->soft.span.done;
    }
  }
  return at;
}
