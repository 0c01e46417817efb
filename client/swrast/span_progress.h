// Runs the stages of a span. After the first one that discards fragments, the masked variants run.
#pragma once

#include "client/context/context.h"

struct SpanProgress {
  int stage;      // the next one
  bool stippled;  // run the masked variants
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
